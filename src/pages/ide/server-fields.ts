/*
 * Turns the parts of a server definition into editable text and back. Each field pairs a `write`
 * for showing with a `read` that returns only its own key; `ServerDetail` lays that partial over
 * the whole definition before saving, so the other keys stay as they were.
 */
import type { IdeLanguageServer } from '../../lib/types/app-config.ts';
import { filledLines } from '../ui/filled-lines.ts';

/** How a part of a definition stands in its field, and how the field is read. What makes no sense is refused when it is saved. */
interface ServerField {
  name: string;
  note?: string;
  lines?: boolean;
  write(server: IdeLanguageServer): string;
  read(text: string): Partial<IdeLanguageServer>;
}

/** `.ts typescript` */
export const readLanguages = (text: string): IdeLanguageServer['languages'] =>
  filledLines(text).map((line) => {
    // '.ts typescript' is taken as it stands, while '.py' alone gets the language 'py'. Words
    // after the second are ignored.
    const [extension = '', languageId = ''] = line.split(/\s+/);
    // Most languages are called after their files.
    return { extension, languageId: languageId || extension.replace(/^\./, '') };
  });

const json = (key: 'initializationOptions' | 'settings', name: string, note: string): ServerField => ({
  name,
  note,
  lines: true,
  // An empty object is shown as an empty field, and `readJson` turns blank text back into an empty
  // object.
  write: (server) => (Object.keys(server[key]).length > 0 ? JSON.stringify(server[key], null, 2) : ''),
  read: (text) => ({ [key]: readJson(text, name) }),
});

export const SERVER_FIELDS: readonly ServerField[] = [
  { name: 'Name', write: ({ name }) => name, read: (name) => ({ name }) },
  {
    name: 'Executable',
    note: 'A program on the search path, or an absolute path.',
    write: ({ command }) => command,
    read: (command) => ({ command }),
  },
  {
    name: 'Arguments',
    note: 'One a line.',
    lines: true,
    write: ({ args }) => args.join('\n'),
    read: (text) => ({ args: filledLines(text) }),
  },
  {
    name: 'Files',
    note: 'An ending and the name of its language, one pair a line.',
    lines: true,
    write: ({ languages }) => languages.map(({ extension, languageId }) => `${extension} ${languageId}`).join('\n'),
    read: (text) => ({ languages: readLanguages(text) }),
  },
  {
    name: 'Workspace markers',
    note: 'The nearest folder that holds one of these files is what the server looks after.',
    lines: true,
    write: ({ rootMarkers }) => rootMarkers.join('\n'),
    read: (text) => ({ rootMarkers: filledLines(text) }),
  },
  {
    name: 'Variables',
    note: 'NAME=value, one a line. ${NAME} stands for a variable of the app.',
    lines: true,
    write: ({ env }) =>
      Object.entries(env)
        .map(([name, value]) => `${name}=${value}`)
        .join('\n'),
    read: (text) => ({
      env: Object.fromEntries(
        filledLines(text).map((line) => {
          // Only the first = divides: 'A=b=c' gives A the value 'b=c'. A line without one gives an
          // empty value, and of two lines with the same name the later wins. The slice uses the
          // untrimmed name, as it counts positions in the line.
          const [name = ''] = line.split('=');
          return [name.trim(), line.slice(name.length + 1)];
        }),
      ),
    }),
  },
  json('initializationOptions', 'Initialization options', 'JSON that the server gets as it starts.'),
  json('settings', 'Server settings', 'JSON that answers what the server asks about its configuration.'),
];

/**
 * Checks the syntax only. The error carries the field's label instead of the parser's own message.
 */
function readJson(text: string, name: string): Record<string, unknown> {
  try {
    return text.trim() ? JSON.parse(text) : {};
  } catch {
    throw new Error(`${name} must be JSON`);
  }
}
