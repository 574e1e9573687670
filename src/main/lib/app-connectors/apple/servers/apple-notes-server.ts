import * as z from 'zod';
import { jxa, type JxaScript } from '../jxa/script.ts';
import { AppleMcpServer, type AppleServerDeps, defineAppleTool } from './apple-mcp-server.ts';
import { escapeHtml, markdownToHtml } from './markdown-html.ts';
import { ResultCache } from './result-cache.ts';
import { limitInput, pageInput, requiredText } from './tool-inputs.ts';

const application = jxa`const app = Application("Notes");`;
const describeNote = jxa`const describe = (note) => ({
  name: read(() => note.name()),
  id: read(() => note.id()),
  folder: read(() => note.container().name()),
  modifiedAt: read(() => note.modificationDate()),
});`;

/** Returns its scripts' JSON text as it is. */
export class AppleNotesMcpServer extends AppleMcpServer {
  readonly notesCache = new ResultCache();

  protected readonly tools = {
    list_folders: defineAppleTool({
      description: 'List the folders of all accounts',
      input: z.strictObject({}),
      isReadOnly: true,
      run: () => this.runForText(listFolders, 30_000),
    }),
    list_notes: defineAppleTool({
      description: 'List the notes of a folder, or all notes',
      input: z.strictObject({
        folderName: requiredText.optional().describe("The folder's name or id"),
        ...pageInput,
      }),
      isReadOnly: true,
      run: ({ folderName, limit, offset }) =>
        this.notesCache.get(`list-${JSON.stringify([folderName, limit, offset])}`, () =>
          this.runForText(jxa`${selectNotes(folderName)}
${describeNote}
return notes().slice(${offset}, ${offset + limit}).map(describe);`),
        ),
    }),
    get_note: defineAppleTool({
      description: "Read a note's text",
      input: z.strictObject({
        noteName: requiredText,
        folderName: requiredText.optional().describe("The folder's name or id"),
      }),
      isReadOnly: true,
      run: ({ noteName, folderName }) =>
        this.runForText(jxa`${selectNotes(folderName)}
${describeNote}
const found = notes.whose({ name: ${noteName} })();
if (found.length === 0) throw new Error(${`Note not found: ${noteName}`});
return { ...describe(found[0]), text: found[0].plaintext() };`),
    }),
    create_note: defineAppleTool({
      description: 'Create a note in a folder, or in the default folder',
      input: z.strictObject({
        title: requiredText,
        body: z.string().optional().describe('The text in Markdown'),
        folderName: requiredText.optional().describe("The folder's name or id"),
      }),
      run: ({ title, body, folderName }) => {
        const heading = `<h1>${escapeHtml(title)}</h1>`;
        const html = body ? `${heading}<br>${markdownToHtml(body)}` : heading;
        const script = jxa`${selectFolder(folderName)}
folder.notes.push(app.Note({ body: ${html} }));
return { success: true, title: ${title} };`;
        return this.notesCache.change(
          (key) => key.startsWith('list-'),
          () => this.runForText(script),
        );
      },
    }),
    search_notes: defineAppleTool({
      description: 'Find notes whose title or text contains the query',
      input: z.strictObject({ query: requiredText, ...limitInput }),
      isReadOnly: true,
      run: ({ query, limit }) =>
        this.runForText(jxa`${application}
${describeNote}
const matches = { _or: [{ name: { _contains: ${query} } }, { plaintext: { _contains: ${query} } }] };
return app.notes.whose(matches)().slice(0, ${limit}).map(describe);`),
    }),
  };

  constructor(deps: AppleServerDeps) {
    const description = 'Apple Notes integration for managing notes on macOS';
    super({ appName: 'Notes', name: 'builtin_apple_notes', description }, deps);
  }
}

const listFolders = jxa`${application}
const readAccount = (folder) => {
  const container = folder.container();
  const accountName = read(() => container.name());
  if (accountName === null) return { accountName, accountType: null };
  try {
    return { accountName, accountType: container.accountType() ?? "unknown" };
  } catch {
    return { accountName, accountType: "unknown" };
  }
};
return app.folders().map((folder) => ({
  name: folder.name(),
  id: folder.id(),
  ...(read(() => readAccount(folder)) ?? { accountName: null, accountType: null }),
}));`;

function selectFolder(folderName: string | undefined): JxaScript {
  if (folderName === undefined) {
    return jxa`${application}
const folder = app.defaultAccount().defaultFolder();`;
  }
  return jxa`${application}
const find = (filter) => read(() => app.folders.whose(filter)()[0]);
const folder = find({ id: ${folderName} }) ?? find({ name: ${folderName} });
if (!folder) throw new Error(${`Folder not found: ${folderName}`});`;
}

function selectNotes(folderName: string | undefined): JxaScript {
  return folderName === undefined
    ? jxa`${application}
const notes = app.notes;`
    : jxa`${selectFolder(folderName)}
const notes = folder.notes;`;
}
