// Text into words: 10 MB of a language, made of the shipped stop words and of common words in the proportions
// of written language, go through its language system in pieces of 64 KB, into one list of 125 tokens, as a
// document does when it is indexed.
#include <algorithm>
#include <benchmark/benchmark.h>
#include <cstdint>
#include <cstdlib>
#include <fstream>
#include <iterator>
#include <random>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "language/components/testing/shippedlanguage.h"

namespace {

// Builds a repeatable artificial text per language and times how fast the language system turns it
// into tokens. textOf draws words from two Vocabulary objects, one of stop words and one of
// content words, and adds capitals, punctuation and line breaks. scan then feeds the text piece by
// piece through one FynTextBuffer and one FynTokenList, which are reused throughout. The templates
// below it bind language, flags and list size, so that each combination becomes a plain function
// that can be registered. countWords gives the floor to compare with.
constexpr std::size_t textSize = 10'000'000, pieceSize = 65'536;

// The most frequent first.
constexpr const char* functionWords =
    "the of and to a in that is was it for on with he as i his be at by you are this not but had have they "
    "from she or which "
    "we an there were her been their one all would will if can has so no what when more who";
// The place of a word decides how often it is drawn, so reordering the list changes the text and
// the results. Adjacent literals are joined without a gap; the space at the end of each line keeps
// two words from becoming one.
constexpr const char* contentWords =
    "time people year way day man thing woman life child world school state family student group country "
    "problem hand part "
    "place case week company system program question work government number night point home water room "
    "mother area money "
    "story fact month lot right study book eye job word business issue side kind head house service friend "
    "father power hour "
    "game line end member law car city community name president team minute idea body information back "
    "parent face others "
    "level office door health person art war history party result change morning reason research girl guy "
    "moment air teacher "
    "force education said made found called asked looked used wanted seemed turned started showed played "
    "moved lived believed "
    "brought happened written provided sitting standing losing paid met included continued setting learned "
    "changed leading "
    "understood watched followed stopped created speaking reading allowed adding spending growing opened "
    "walking winning "
    "offered remembered loving considered appearing buying waiting served dying sending expected building "
    "stayed falling "
    "cutting reached killed remaining suggested raising passed selling required reported decided pulling "
    "development national "
    "relationship organization particularly administration international environmental responsibility "
    "significantly "
    "traditional professional performance possibilities conditions operations political economic general "
    "different important "
    "possible available necessary difficult similar recent several certain foreign natural public private "
    "social common early "
    "young large small great little good new old long high black white simple strong short hard clear late "
    "big low free full "
    "special whole human local sure better best true open red cold blue dark green happy heavy quickly "
    "slowly really actually "
    "probably usually finally suddenly certainly effects values studies theories activities communities "
    "authorities families "
    "companies countries memories libraries machines engines pictures windows gardens mountains rivers "
    "islands bridges farmers "
    "soldiers doctors workers leaders readers writers players voices letters papers numbers figures colours "
    "flowers animals "
    "horses birds fishes trees leaves stones metals";

// Accents are left out: folding them costs nothing more.
constexpr struct Language {
  // The name is used twice: as the directory of the shipped stop words and as the argument of
  // makeShippedLanguage. The place in the array is the template argument of stemOther: 0 is
  // German, 1 French, 2 Italian and 3 Spanish.
  const char *name, *functionWords, *contentWords;
} otherLanguages[] = {
    {"german",
     "die der und in den von zu das mit sich des auf fuer ist im dem nicht ein eine als auch es an "
     "werden aus er hat dass sie nach wird bei einer um am sind noch wie einem ueber einen so zum war "
     "haben nur oder aber vor zur",
     "jahr zeit menschen stadt leben arbeit land haus regierung frage bundesregierung welt kinder frau "
     "mann tag geschichte unternehmen woche arbeitsplatz problem recht praesident partei "
     "landwirtschaft gesellschaft politik deutschen grossen neuen ersten letzten krankenhaus minister "
     "krieg wasser weg teil seite entwicklung buergermeister hand kopf auge schule lehrer schulbuch "
     "eltern familie mutter vater sohn tochter freund wohnung zimmer haustuer fenster tisch strasse "
     "hauptstadt platz bahnhof zug auto flughafen schiff meer insel berg wald baum blumen garten "
     "sommer winterzeit wetter sonne regen wind nacht morgen abend uhr stunde minute monat jahrhundert "
     "geld preis markt bank wirtschaft industrie arbeitgeber fabrik maschine technik forschung "
     "wissenschaft universitaet studenten buch zeitung tageszeitung artikel sprache woerter bild film "
     "musik theater kunst kuenstler spiel fussball mannschaft spieler sieg erfolg ziel verein polizei "
     "gericht richter gesetz grundgesetz urteil gefaengnis kirche glaube religion gott koenig kaiser "
     "soldaten armee weltkrieg frieden grenze volk bevoelkerung bewohner dorf gemeinde rathaus "
     "verwaltung beamten steuern haushalt jahreszeit kosten gehen kommen machen sagen sehen stehen "
     "lassen geben finden bleiben liegen heissen denken nehmen bringen halten schreiben sprechen lesen "
     "gefunden gegangen gesprochen geschrieben arbeitete sagte machte stellte zeigte wichtige deutsche "
     "kleine gute alte junge lange hohe ganze politische wirtschaftliche verschiedene gemeinsam "
     "wahrscheinlich tatsaechlich zusammenarbeit wettbewerb fernsehen rundfunk eisenbahn strassenbahn "
     "lebensmittel gesundheit aerzte arzt medizin versicherung krankenversicherung energie strom "
     "kraftwerk umweltschutz natur tiere pferde hunde voegel fische"},
    {"french",
     "de la le et les des en un du une que est pour qui dans a par plus pas au sur ne se ce il sont "
     "avec son ou aux mais comme on cette sa ses ont nous elle leur deux",
     "temps annees homme femmes vie jours monde enfants travail pays ville gouvernement president "
     "question problemes politique francais nationale social maison part place groupe point droit "
     "guerre ministre effet cas nombre moment histoire eau mer semaine mois nouvelle nouveaux grande "
     "grands petite premier derniers seule bonne jeunes importante generale publique economique "
     "mondiale prendre donner trouver passer parler rester porter permettre devenir arriver demander "
     "montrer compter entrer regarder vivre connaitre ecrire repondre finir choisir perdu donne "
     "trouve passee pris dit parlait regardait pensent cherchent utilisent travaillons demandera "
     "montrait commencait devenu rendue vendu choisissent finissait reunion entreprises services "
     "marche recherche projets rapport livre page route terre ciel nuit matin soir famille mere pere "
     "fils fille ami amies coeur corps main tete yeux voix mots lettre nom idee raison force lumiere "
     "couleur bruit jeu musique film oeuvre ecole eglise bureau rue porte table chambre voiture train "
     "avion bateau cheval oiseaux arbre fleurs champs montagne riviere village jardin prix argent "
     "banque valeur production industrie energie developpement mouvement changement traitement "
     "rapidement seulement simplement certainement heureuse actifs blanche longue complete differents "
     "possibles facile libres"},
    {"italian",
     "di che e la il un a per in una non sono del si le con i da al alla della come ma dei piu nel "
     "anche ha o se gli lo questo delle ci suo loro degli dalla essere",
     "anni tempo uomo donne vita giorno mondo bambini lavoro paese citta governo presidente questione "
     "problemi politica italiano nazionale sociale casa parte posto gruppo punto diritto guerra "
     "ministro effetto caso numero momento storia acqua mare settimana mesi nuova nuovi grande grandi "
     "piccola primo ultimi sola buona giovani importante generale pubblica economica mondiale "
     "prendere dare trovare passare parlare restare portare permettere diventare arrivare domandare "
     "mostrare contare entrare guardare vivere conoscere scrivere rispondere finire scegliere perduto "
     "trovato passata preso detto parlava guardava pensano cercano usano lavoriamo mostrava "
     "cominciava diventato venduto finivano riunione aziende servizi mercato ricerca progetti "
     "rapporto libro pagina strada terra cielo notte mattina sera famiglia madre padre figlio figlia "
     "amico amiche cuore corpo mano testa occhi voce parole lettera nome idea ragione forza luce "
     "colore rumore gioco musica opera scuola chiesa ufficio porta tavola camera macchina treno aereo "
     "barca cavallo uccelli albero fiori campi montagna fiume villaggio giardino prezzo denaro banca "
     "valore produzione industria energia sviluppo movimento cambiamento trattamento rapidamente "
     "solamente semplicemente certamente felice attivi bianca lunga completa differenti possibili "
     "facile liberi informazione informazioni organizzazione umanesimo possibilita"},
    {"spanish",
     "de la que el en y a los se del las un por con no una su para es al lo como mas o pero sus le ha "
     "me si sin sobre este ya entre cuando todo esta ser son dos",
     "tiempo hombre mujeres vida dia mundo trabajo pais ciudad gobierno presidente cuestion problemas "
     "politica espanol nacional social casa parte lugar grupo punto derecho guerra ministro efecto "
     "caso numero momento historia agua mar semana meses nueva nuevos grande grandes pequena primero "
     "ultimos sola buena jovenes importante general publica economica mundial tomar dar encontrar "
     "pasar hablar quedar llevar permitir llegar preguntar mostrar contar entrar mirar vivir conocer "
     "escribir responder terminar perdido encontrado pasada tomado dicho hablaba miraba piensan "
     "buscan usan trabajamos mostraba comenzaba vendido terminaban reunion empresas servicios mercado "
     "proyectos informe libro pagina calle tierra cielo noche tarde familia madre padre hijo hija "
     "amigo amigas corazon cuerpo mano cabeza ojos voz palabras carta nombre idea razon fuerza luz "
     "color ruido juego musica obra escuela iglesia oficina puerta mesa coche tren avion barco "
     "caballo pajaros arbol flores campos monte rio pueblo jardin precio dinero banco valor "
     "produccion industria energia desarrollo movimiento cambio tratamiento rapidamente solamente "
     "simplemente ciertamente feliz activos blanca larga completa diferentes posibles facil libres "
     "utilizaban trabajadores canciones escribieron"},
};

// Splits at white space of any length, so no empty words arise. Order and repetitions are kept; a
// word listed twice simply gets two chances to be drawn.
std::vector<std::string> split(const std::string& text) {
  std::istringstream words(text);
  return {std::istream_iterator<std::string>(words), {}};
}

// Draws words so that the nth comes about 1/n times as often as the first.
class Vocabulary {
 public:
  // Needs at least one word, because draw uses the chosen number as an index without a check.
  explicit Vocabulary(std::vector<std::string> words) : words_(std::move(words)) {
    std::vector<double> weights;
    // The added 2.7 flattens the top of the curve: the first three words weigh 0.37, 0.27 and
    // 0.21, so the second comes about 0.73 times as often as the first, not half as often. Further
    // down the curve approaches 1/n. The weights need not add up to 1, since the distribution
    // scales them.
    for (std::size_t n = 0; n < words_.size(); ++n) weights.push_back(1.0 / (static_cast<double>(n) + 2.7));
    choice_ = std::discrete_distribution<std::size_t>(weights.begin(), weights.end());
  }
  // Returns a reference into the list, so a caller that wants to change the word must copy it. The
  // generator comes from outside, which lets two vocabularies share one sequence of random
  // numbers.
  const std::string& draw(std::mt19937& random) { return words_[choice_(random)]; }

 private:
  std::vector<std::string> words_;
  std::discrete_distribution<std::size_t> choice_;
};

std::string textOf(const Language& language) {
  // The built-in words come first and in order of frequency, so they keep the highest weights.
  std::vector<std::string> stopWords = split(language.functionWords);
  // If the file can't be opened, the loop below reads nothing and the text is made from the
  // built-in words alone.
  std::ifstream shipped(std::string(FYN_RESOURCES "/latin1/") + language.name + "/stop.txt");
  for (std::string word; shipped >> word;) {
    // Words already known keep their place near the front; new ones go to the end, where they are
    // rare. Because the search covers words appended earlier too, a repetition within the file is
    // dropped as well.
    if (std::find(stopWords.begin(), stopWords.end(), word) == stopWords.end()) stopWords.push_back(word);
  }
  Vocabulary small(stopWords), large(split(language.contentWords));
  // The fixed seed gives the same text in each run of the same build, so that results can be
  // compared.
  std::mt19937 random(1);
  std::string made;
  // The last word may carry the text past textSize; the extra 100 bytes leave room for it without
  // moving the whole text.
  made.reserve(textSize + 100);
  bool startsSentence = true;
  // The loop ends by the size of the text, not by the column, which only decides where lines
  // break.
  for (std::size_t column = 0; made.size() < textSize;) {
    // 47 of 100 words come from the stop words on average. The word is copied, so the capital and
    // the punctuation added below don't get into the vocabulary.
    std::string word = (random() % 100 < 47 ? small : large).draw(random);
    // Subtracts the distance between the two cases, 32 in ASCII: 't', 116, becomes 'T', 84.
    if (startsSentence) word[0] = static_cast<char>(word[0] - 'a' + 'A');
    // One draw decides both cases below: 0 to 5 gives a full stop, 6 to 11 a comma, and 12 to 99
    // nothing. A sentence therefore has about 17 words on average.
    const auto chance = random() % 100;
    // Carried into the next round, where the word after a full stop gets its capital.
    startsSentence = chance < 6;
    word += chance < 6 ? "." : chance < 12 ? "," : "";
    // Counts the word with its punctuation and the separator that follows. At column 70, the word
    // "time" gives 75, which is above 72, so a line break follows it and the count starts again at
    // 0.
    column += word.size() + 1;
    made += word + (column > 72 ? '\n' : ' ');
    if (column > 72) column = 0;
  }
  return made;
}

const std::string& englishText() {
  // Made at the first call and kept until the process ends, so the views that scan and countWords
  // take of it stay valid. The first benchmark to ask for it pays before its timed loop starts.
  static const std::string text = textOf({"english", functionWords, contentWords});
  return text;
}

void scan(benchmark::State& state, const std::string& language, std::string_view text, unsigned flags,
          std::size_t capacity = 125) {
  // Loading the language happens once per benchmark, outside the timed loop, as do the buffers
  // below.
  const VykPointer<FynLanguageSystem> system = makeShippedLanguage(language);
  FynTextBuffer piece(pieceSize);
  FynTokenList tokens(capacity);
  std::size_t words = 0;
  for (auto _ : state) {
    // Set back for each pass, so the counter at the end shows the tokens of one pass and doesn't
    // depend on the number of iterations.
    words = 0;
    // The cuts fall at fixed distances without regard to words, so a word can be divided between
    // two pieces. 10,000,000 bytes make 153 pieces; substr shortens the last one to what is left.
    for (std::size_t start = 0; start < text.size(); start += pieceSize) {
      if (piece.assign(text.substr(start, pieceSize))) std::abort();
      // The list may be full before the piece is used up. scanTokens moves the position of the
      // piece forward, and the loop calls it again until the end is reached; a small capacity
      // therefore means more calls for the same text.
      while (piece.position() < piece.length()) {
        std::int32_t firstTruncated;
        if (system->scanTokens(piece, tokens, firstTruncated, flags)) std::abort();
        // Must be added after each call, since the same list is handed to the next one.
        words += tokens.count();
      }
    }
  }
  // Counts the bytes of text over all iterations, so that the speeds of texts of slightly
  // different length can be compared.
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
  state.counters["words"] = static_cast<double>(words);
}

template <unsigned flags>
void scanEnglish(benchmark::State& state) {
  // The flags are a template argument because a registered benchmark receives nothing but its
  // state.
  scan(state, "english", englishText(), flags);
}

template <std::size_t language>
const std::string& otherText() {
  // Each language has its own instance of this function and so its own text, made once and shared
  // by the benchmarks of that language. Only languages that are actually run cost the time and
  // memory for it.
  static const std::string text = textOf(otherLanguages[language]);
  return text;
}

template <std::size_t language, unsigned flags = FynLanguageSystem::stemWords, std::size_t capacity = 125>
void stemOther(benchmark::State& state) {
  // The defaults are stemming alone and a list of 125 tokens; the German variants below replace
  // one or both.
  scan(state, otherLanguages[language].name, otherText<language>(), flags, capacity);
}

// What any scan must do at least: look at each byte, and count the words.
void countWords(benchmark::State& state) {
  const std::string_view text = englishText();
  for (auto _ : state) {
    std::size_t words = 0;
    bool inWord = false;
    for (const char c : text) {
      const bool isLetter = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
      // A word is counted at its first letter, when the byte before was none: "It is." gives 2.
      // The condition adds 0 or 1, which needs no branch in the source.
      words += isLetter && !inWord;
      inWord = isLetter;
    }
    // Without a use of the result, the compiler could drop the whole loop.
    benchmark::DoNotOptimize(words);
  }
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(text.size()));
}

// The flags are single choices that are combined with |; leaving out keepStopWords gives the
// variants named "without stop words".
constexpr unsigned marked = FynLanguageSystem::keepStopWords, stemmed = FynLanguageSystem::stemWords,
                   compounds = FynLanguageSystem::decompoundWords;
BENCHMARK(scanEnglish<marked>)->Name("Language/words, stop words marked")->Unit(benchmark::kMillisecond);
BENCHMARK(scanEnglish<marked | stemmed>)
    ->Name("Language/stems, stop words marked")
    ->Unit(benchmark::kMillisecond);
BENCHMARK(scanEnglish<stemmed>)->Name("Language/stems without stop words")->Unit(benchmark::kMillisecond);
BENCHMARK(stemOther<0>)->Name("Language/German stems without stop words")->Unit(benchmark::kMillisecond);
// Runs on the same text as the plain German stems, so the difference between the two is the cost
// of splitting compounds.
BENCHMARK(stemOther<0, stemmed | compounds>)
    ->Name("Language/German stems, compounds split")
    ->Unit(benchmark::kMillisecond);
// The same text and flags again, but with room for 100,000 tokens instead of 125. Compared with
// the benchmark above, it shows what the many short calls cost.
BENCHMARK(stemOther<0, stemmed | compounds, 100'000>)
    ->Name("Language/German stems, compounds split, into a long list")
    ->Unit(benchmark::kMillisecond);
BENCHMARK(stemOther<1>)->Name("Language/French stems without stop words")->Unit(benchmark::kMillisecond);
BENCHMARK(stemOther<2>)->Name("Language/Italian stems without stop words")->Unit(benchmark::kMillisecond);
BENCHMARK(stemOther<3>)->Name("Language/Spanish stems without stop words")->Unit(benchmark::kMillisecond);
// Reads the English text, so it is to be compared with the English scans first.
BENCHMARK(countWords)->Name("Language/only counting words")->Unit(benchmark::kMillisecond);

}  // namespace
