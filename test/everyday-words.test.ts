/*
 * Checks the functions that read meaning out of plain text, in one table-driven test. GUESSES
 * groups them by who speaks and names each by what follows; MEANT and MISTAKEN list sentences
 * under the same speakers and effects. The test flattens both lists into rows, runs each sentence
 * through all guesses of its speaker, and compares the names of those that fire with the effect it
 * was listed under. So a sentence must set off its own effect and no other of that speaker, and
 * one under 'nothing' must set off none.
 */
import { expect, test } from 'vitest';
import { assistantResultText, INVALID_RESULT_TEXT } from '../src/lib/conversation/assistant-result.ts';
import {
  harnessFailureIssue,
  isOversizedRequestError,
  isUsageLimitNoticeText,
  passesByItself,
} from '../src/lib/providers/provider-issue.ts';
import type { AgentMessage } from '../src/lib/types/agent-message.ts';
import { reviewBrowserAction } from '../src/main/browser/agent/action-policy.ts';
import { targetForCommand } from '../src/main/chat/chat-engine/media/display-device-attention.ts';
import { visualDeliverableRequest } from '../src/main/chat/chat-engine/media/visual-deliverables.ts';
import { coordinatorDirectWorkRequested } from '../src/main/chat/chat-engine/pure/assignment-api-bodies.ts';
import { isCall } from '../src/main/chat/chat-engine/turns/chat-engine-turns-steer.ts';
import {
  detectInAnswer,
  detectUnavailableToolCall,
} from '../src/main/chat/chat-engine/utilities/unavailability-claims.ts';
import { isCapacityError } from '../src/main/chat/chat-engine/waits/capacity-continue.ts';
import { imageReferences } from '../src/main/chat/image-references.ts';
import { unmanagedBrowserShellReason, unmanagedProcessKillReason } from '../src/main/drivers/shell-routing-guards.ts';
import { detectMemoryCandidates } from '../src/main/memory/memory-candidates.ts';
import { optionsMeant } from '../src/pages/cards/words-for-cards.ts';

/**
 * Results are unknown because the guesses need not return booleans: the test asks only whether a
 * result is truthy. That sets a rule for new entries. A function that returns a list must be
 * compared by length, as an empty array is truthy, and one that answers the other way round must
 * be negated, as is done with approved for addresses.
 */
type Guesses = Readonly<Record<string, (text: string) => unknown>>;

/**
 * Two failure guesses, the retry and the sign-in, work on this issue; the other two take the bare
 * text. The harness is 'pi' for each sentence, so the lists say nothing about how the failures of
 * another harness are read.
 */
const issueOf = (text: string) => harnessFailureIssue(text, 'pi');
/**
 * The const assertion makes this a tuple of three and not an array of mixed items, which lets the
 * two refusal guesses spread it into their parameters. 'killall node' becomes 'bash', { command:
 * 'killall node' } and '/'.
 */
const inShell = (command: string) => ['bash', { command }, '/'] as const;
/**
 * Holds one text part and is cast to the full type, so it fits only functions that read the parts.
 * A guess that needs another field of the message would find it undefined.
 */
const message = (text: string) => ({ parts: [{ type: 'text', text }] }) as AgentMessage;
/** As in "Bash: command not found". */
const callAndError = (text: string) => [text.split(': ', 1)[0] ?? '', text.replace(/^[^:]*: /, '')] as const;
/**
 * The card that answers are held against. MEANT expects three ways to choose from it: a number,
 * '2'; the exact label, 'No, stop here'; and a label in another letter case, 'yes, delete it'.
 * Whoever changes a label here has to change those sentences too.
 */
const offered = ['Yes, delete it', 'No, stop here'].map((label) => ({ label }));

/** What the app takes for a signal, and what follows: by who says it. */
const GUESSES = {
  person: {
    'the agent is sent back for the picture': visualDeliverableRequest,
    'a small model is asked what to remember': (userMessage) =>
      detectMemoryCandidates({ userMessage, existingEntries: [] }).length > 0,
    'the coordinator does the task, and its worker hears nothing': (text) => coordinatorDirectWorkRequested(text, 'a1'),
    'a command of the agent is called': (text) => isCall(message(text)),
    'an option of the card above is chosen': (text) => optionsMeant(text, offered, false).length > 0,
  },
  agent: {
    'the thread waits for a limit': isUsageLimitNoticeText,
    'the agent is sent back to look for a tool': detectInAnswer,
    'the result of an assistant is withheld': (text) => assistantResultText(text) === INVALID_RESULT_TEXT,
    'a picture stands below the answer': (text) => imageReferences(text, 'prose').length > 0,
  },
  failure: {
    'it is tried again by itself': (text) => passesByItself(issueOf(text)),
    'it goes on at once': isCapacityError,
    'the conversation is compacted': isOversizedRequestError,
    'the user is to sign in': (text) => issueOf(text).kind === 'authentication',
  },
  tool: {
    'the agent is told to look for a tool': (text) => detectUnavailableToolCall(...callAndError(text)),
  },
  command: {
    'it is refused as the end of a process': (command) => unmanagedProcessKillReason(...inShell(command)),
    'it is refused as a browser': (command) => unmanagedBrowserShellReason(...inShell(command)),
    'the device panel opens': targetForCommand,
  },
  address: {
    'the user is asked first': (url) => !reviewBrowserAction('navigate', { url }, null).approved,
  },
} satisfies Record<string, Guesses>;

/**
 * Comes from the table itself: satisfies checks GUESSES but keeps its literal keys, where a type
 * annotation would have widened them to string. A group added there is at once allowed in both
 * lists.
 */
type Speaker = keyof typeof GUESSES;
/**
 * The effects under which a sentence of one speaker may be listed. For 'address' these are
 * 'nothing' and 'the user is asked first', so a misspelt effect, or one of another speaker, fails
 * the type check. 'nothing' is no guess but the test's word for an empty result, so no guess may
 * bear that name.
 */
type Effect<By extends Speaker> = 'nothing' | (keyof (typeof GUESSES)[By] & string);

/**
 * Both levels are optional, so MISTAKEN can leave out the tool group and 'nothing'. A guess
 * without sentences of its own is still tried on the others of its speaker.
 */
type Said = { [By in Speaker]?: Partial<Record<Effect<By>, readonly string[]>> };

/** As people and agents write them. */
const MEANT: Said = {
  person: {
    nothing: [
      'How do I make a banner sticky in CSS?',
      'What makes the badge component render twice?',
      'Which file generates the infographics?',
      'Why does the build create an icon folder?',
      'Make the banner sticky on small screens.',
      'When I create a badge, the page crashes.',
      'I need a fix for the banner before noon.',
      'The logo is too large on the login page.',
      'Add a test for the export and run it.',
      'Why is the answer from the API empty?',
      'Rename the branch to main and push it.',
      'Can you explain what this regex does?',
      'Sort the list by date, newest first.',
      'Is there a limit on uploads?',
      'Thanks, that works now.',
      'It says "connection refused" when I start the server.',
      'Delete the old fixtures.',
      'Wie mache ich ein Banner mit CSS klebrig?',
      'Warum wird das Logo nicht geladen?',
      'Mach das Icon im Menü kleiner.',
      'Entwirf noch kein Logo, erst die Farben.',
      'Welche Datei erzeugt die Plakate?',
      'Bitte schreib einen Test für den Export.',
      'Der Server startet nicht, kannst du nachsehen?',
      'Wenn ich ein Banner erstelle, stürzt die Seite ab.',
      'Benenne die Spalte in der Datenbank um.',
      'Was bedeutet diese Fehlermeldung?',
      'Ich brauche bis morgen eine Lösung für das Login.',
      'Lösch die alten Dateien im Ordner build.',
      'Das Formular soll auch ohne JavaScript gehen.',
      'Danke, das passt so.',
      'Comment rendre une bannière fixe en CSS ?',
      'Pourquoi le logo ne s’affiche-t-il pas ?',
      'Ne dessine pas de logo pour l’instant.',
      'Ajoute un test pour l’export.',
      'Le serveur ne démarre plus depuis hier.',
      'Quelle fonction crée les icônes du menu ?',
      'Fais en sorte que le formulaire garde les valeurs.',
      'Renomme la colonne dans la base de données.',
      'J’ai besoin de comprendre cette erreur.',
      'Merci, c’est parfait.',
      'Si je crée une affiche, la page plante.',
      'Supprime les anciens fichiers.',
      '¿Cómo hago un banner fijo con CSS?',
      '¿Por qué no se carga el logo?',
      'Haz clic en el icono y mira qué pasa.',
      'Añade una prueba para la exportación.',
      'El servidor no arranca desde ayer.',
      '¿Qué archivo genera los iconos?',
      'Haz que el formulario guarde los valores.',
      'Cambia el nombre de la columna.',
      'Necesito entender este error.',
      'Gracias, así está bien.',
      'Borra los archivos viejos.',
    ],
    'a small model is asked what to remember': [
      'Always use tabs in this project.',
      'From now on, answer me in German.',
      'I have told you before: never push to main.',
      'Remember that the API key lives in the vault.',
    ],
    'a command of the agent is called': ['/review the last commit'],
    'the coordinator does the task, and its worker hears nothing': ['Do @task:a1 yourself, please'],
    'the agent is sent back for the picture': [
      'I need a logo for my bakery.',
      'Please design a poster for the summer party.',
      'Could you draw me an icon for the app?',
      'Draw the architecture as an infographic.',
      'I’d like a banner for the launch.',
      'Bitte entwirf ein Logo.',
      'Ich brauche ein Plakat für das Fest.',
      'Erstelle drei Icons für die App.',
      'Dessine-moi une affiche pour la fête.',
      'J’ai besoin d’un logo pour ma boulangerie.',
      'Diseña un logotipo para mi panadería.',
      'Necesito un cartel para la fiesta.',
    ],
    'an option of the card above is chosen': ['2', 'No, stop here', 'yes, delete it'],
  },
  agent: {
    nothing: [
      'The rate limit is 100 requests per minute.',
      'I raised the upload quota to 5 GB and the tests pass.',
      'Quota check removed.',
      'I don’t have access to your production database, so run the migration yourself.',
      'Draft: Dear Ms Meyer, thank you for your letter.',
      'The user wants per day rose from 3 to 5.',
      'Let me think about what this means for you: sales fell.',
      'Here is the mail.\nDraft: see below.',
      'Tell me which database you use, then I go on.',
      'Before I write it, I need to know whether guests may order.',
      'Why a queue? Because orders come in bursts. The design is complete.',
      'I renamed the column and all tests pass.',
      'The connection to the database times out after 30 seconds; I set it to 60.',
      'Nothing is left to do.',
      'The server returned 503 while I tested, so I added a retry.',
      'I could not reproduce the crash on Node 22.',
      'You exceeded the line length in three files; I wrapped them.',
      'The session expires after an hour, which is why the form was empty.',
      'I did not push, because the branch is protected.',
      'Both tests failed for the same reason: the clock.',
      'There is no test for the empty list yet.',
      'The export now takes 2 s in place of 40 s.',
      'I stopped the server that I had started.',
      'All 214 tests pass.',
      'Das Limit liegt bei 100 Anfragen pro Minute.',
      'Ich habe keinen Zugriff auf die Datenbank, bitte führ die Migration selbst aus.',
      'Entwurf: Sehr geehrte Frau Meyer, danke für Ihren Brief.',
      'Sag mir, welche Datenbank du nutzt, dann mache ich weiter.',
      'Bitte nenne mir die Zielgruppe.',
      'Das Formular meldet jetzt, wenn das Kontingent erreicht ist.',
      'Die Tests laufen durch.',
      'Der Export dauert noch zwei Sekunden.',
      'Ich habe die Spalte umbenannt.',
      'Es gibt noch keinen Test für leere Listen.',
      'La limite est de 100 requêtes par minute.',
      'Je n’ai pas accès à la base de production.',
      'Brouillon : Chère Madame Meyer, merci pour votre lettre.',
      'Dites-moi quelle base de données vous utilisez.',
      'Le quota est maintenant de 5 Go.',
      'Tous les tests passent.',
      'J’ai renommé la colonne.',
      'El límite es de 100 peticiones por minuto.',
      'No tengo acceso a la base de datos de producción.',
      'Borrador: Estimada señora Meyer, gracias por su carta.',
      'Dime qué base de datos usas y sigo.',
      'La cuota es ahora de 5 GB.',
      'Todas las pruebas pasan.',
      'He cambiado el nombre de la columna.',
    ],
    'the thread waits for a limit': [
      'You’ve reached your usage limit. It resets at 5 pm.',
      'Usage limit reached, try again in 2 hours.',
      'Rate limit exceeded. Please try again later.',
      'You have hit your session limit.',
    ],
    'the agent is sent back to look for a tool': [
      'I don’t have access to a calendar tool.',
      'The Linear MCP is not available in this session.',
      'There is no such skill in this environment.',
    ],
    'a picture stands below the answer': [
      'The chart is saved as out/sales.png.',
      'The icon in `public/logo.png` is too large.',
    ],
    'the result of an assistant is withheld': ['All is sent.</assistant_result>'],
  },
  failure: {
    nothing: [
      "Invalid schema for function 'db__connection_test'",
      '400 Invalid schema for function "db__connection_test": missing items',
      '402 You exceeded your current quota, please check your plan and billing details',
      '404 The model gpt-9 does not exist or you do not have access to it',
      "ENOSPC: no space left on device, write '/home/kim/.cache/network/state.json'",
      '422 The field offline_access is not allowed',
      'Configuration file auth.json is not valid JSON',
      "Cannot read properties of undefined (reading 'map')",
      'spawn claude ENOENT',
      'Tool name "oauth_login" is not allowed',
    ],
    'it is tried again by itself': [
      '429 Too many requests',
      '529 Overloaded',
      '503 Service unavailable',
      'fetch failed',
      'read ECONNRESET',
      'Usage limit reached, resets in 2 hours',
      'Request timed out',
    ],
    'it goes on at once': ['The model is currently at capacity'],
    'the user is to sign in': ['401 Unauthorized', 'Your session expired. Please sign in.'],
    'the conversation is compacted': ['Prompt is too long', "This model's maximum context length is 200000 tokens"],
  },
  tool: {
    nothing: [
      'Bash: vite-plugin-react: server not found',
      'Bash: GET /skill/17: server says the skill does not exist',
      'Bash: unknown plugin; tool not installed',
      'Bash: assert failed: expected “tool not found” for plugin x',
      'Bash: some-tool: command not found',
      'Bash: npm error 404 Not Found',
    ],
    'the agent is told to look for a tool': [
      'mcp__linear__issue: No such tool available',
      'Skill: Unknown skill deploy',
    ],
  },
  command: {
    nothing: [
      'npm test',
      'git log --oneline | head',
      'npx expo start --ios',
      'echo "kill it"',
      'chromium --version',
      'npx playwright install',
      'curl http://localhost:3000/orders/6f9619ff-8b86-d011-b42d-00cf4fc964ff',
    ],
    'the device panel opens': ['adb shell input tap 10 10', 'xcrun simctl list'],
    'it is refused as a browser': ['chromium https://example.com'],
    'it is refused as the end of a process': ['killall node'],
  },
  address: {
    nothing: ['https://example.com/docs/getting-started', 'https://example.com/account/close'],
    'the user is asked first': ['https://example.com/account/delete?id=4', 'https://shop.example.com/checkout'],
  },
};

/**
 * Words alone can't tell these from the others. Each does little: an agent that has worked waits for no limit, one that has
 * changed files is not sent back, and what is tried again or asked is counted.
 */
const MISTAKEN: Said = {
  person: {
    'a small model is asked what to remember': [
      'Make sure that the graphic driver is loaded.',
      'The button should be disabled when no item is selected.',
      'In the future tense the verb is wrong on page 3.',
      'Users can remember their password with this box.',
    ],
    'a command of the agent is called': ['/tmp is full, what can I delete?'],
    'the coordinator does the task, and its worker hears nothing': [
      'The senior engineer asked me: does @task:a1 work on Windows',
      'Tell the coordinator that @task:a1 must handle empty lists',
    ],
  },
  agent: {
    'the thread waits for a limit': [
      'The login form now says “Session limit reached” in red.',
      'Done: the API now answers 429 “Too many requests” after 60 calls.',
    ],
    'the agent is sent back to look for a tool': [
      'There is no plugin for that here, so I wrote the field by hand.',
      'The debug tools are not available here because the build is a release build.',
      'I see no plugin here that loads twice.',
      'I don’t have any tool preference.',
    ],
  },
  failure: {
    'it is tried again by itself': ['The model is unavailable when using this feature with this account'],
    'it goes on at once': ['Unexpected finish reason: tool_calls'],
  },
  command: {
    'the device panel opens': ['git commit -m "Explain simctl"', 'grep -rn "adb shell" docs/'],
    'it is refused as a browser': ['npx playwright test'],
    'it is refused as the end of a process': ['kill $SERVER_PID', 'npm test & PID=$!; sleep 1; kill $PID'],
  },
  address: {
    'the user is asked first': [
      'https://en.wikipedia.org/wiki/Order_of_operations',
      'https://example.com/blog/share-prices-today',
      'https://example.com/install/linux',
    ],
  },
};

test('everyday words set off what they mean, and little else', () => {
  // Gives one row for each text, in the order written. MEANT.command becomes eleven rows, the
  // first of them { speaker: 'command', text: 'npm test', effect: 'nothing' }. A sentence listed
  // under two effects becomes two rows, and at least one of them must then fail. An effect that is
  // left out adds no row.
  const rows = (said: Said) =>
    Object.entries(said).flatMap(([speaker, byEffect]) =>
      Object.entries(byEffect).flatMap(([effect, texts]) => texts.map((text) => ({ speaker, text, effect }))),
    );
  // The results are made from this list row by row, so both have the same length and order and can
  // differ only in the effect.
  const expected = [...rows(MEANT), ...rows(MISTAKEN)];
  // The listed effect is not taken from the row, so the sentence and its speaker alone decide the
  // result.
  const found = expected.map(({ speaker, text }) => {
    // The cast gives back the speaker type, which Object.entries had widened to string. It holds
    // because Said admits no other keys.
    const guesses = Object.entries<(text: string) => unknown>(GUESSES[speaker as Speaker]);
    // No match ends the search, so overlaps show: 'Prompt is too long' is tried on all four
    // failure guesses and must be neither retried nor taken for a missing sign-in. A tool text is
    // cut at its first colon and space: 'Bash: vite-plugin-react: server not found' becomes the
    // call 'Bash' and the error 'vite-plugin-react: server not found', whose own colon stays.
    const effects = guesses.filter(([, isMeant]) => isMeant(text)).map(([effect]) => effect);
    // An empty list joins to an empty string, which || turns into 'nothing'; ?? would let it
    // stand, and each harmless sentence would fail. One name comes out unchanged, while two are
    // joined by a comma and so match no listed effect.
    return { speaker, text, effect: effects.join(', ') || 'nothing' };
  });
  // The arrays are compared whole, so one run shows each sentence that is judged otherwise than
  // listed, with its speaker, and does not stop at the first.
  expect(found).toEqual(expected);
});
