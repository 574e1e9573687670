import type { ImportItemIssue } from '#shared/data-import/issues.ts';
import type { TaskSelection } from '#shared/data-import/records.ts';
import type {
  DataImportSource,
  ImportedChat,
  ImportedMessage,
  ImportedScheduledRun,
  ImportedScheduledTask,
  ImportedWorkspace,
} from '../workflow/types.ts';

interface SourceContents {
  workspaces: Record<string, ImportedWorkspace>;
  chats: Record<string, ImportedChat & { messages: ImportedMessage[] }>;
  tasks: Record<string, ImportedScheduledTask>;
  runs: Record<string, ImportedScheduledRun>;
  issues: ImportItemIssue[];
}

/** Reads all that a source yields, by the ids in the source. Throws if something comes before what it refers to. */
export async function readSource(
  source: DataImportSource,
  {
    selection = { mode: 'time', range: 'all' },
    imported = [],
  }: { selection?: TaskSelection; imported?: readonly string[] } = {},
): Promise<SourceContents> {
  const contents: SourceContents = { workspaces: {}, chats: {}, tasks: {}, runs: {}, issues: [] };
  const require = (record: object, key: string): void => {
    if (!(key in record)) throw new Error(`${key} comes too late`);
  };
  const items = source.readTasks({
    selection,
    now: new Date(),
    isChatImported: (key) => imported.includes(key),
    signal: new AbortController().signal,
    setTotal: () => {},
  });
  for await (const item of items) {
    switch (item.kind) {
      case 'workspace':
        contents.workspaces[item.workspace.sourceKey] = item.workspace;
        break;
      case 'chat':
        require(contents.workspaces, item.chat.workspaceSourceKey);
        contents.chats[item.chat.subChats[0]!.sourceId] = { ...item.chat, messages: [] };
        break;
      case 'messages': {
        const chat = Object.values(contents.chats).find(
          ({ subChats }) => subChats[0]!.sourceKey === item.subChatSourceKey,
        );
        chat!.messages.push(...item.messages);
        break;
      }
      case 'dashboard':
        break;
      case 'scheduled-task':
        require(contents.workspaces, item.task.workspaceSourceKey!);
        contents.tasks[item.task.sourceKey] = item.task;
        break;
      case 'scheduled-run':
        require(contents.tasks, item.run.taskSourceKey);
        contents.runs[item.run.sourceKey] = item.run;
        break;
      case 'issue':
        contents.issues.push(item.issue);
    }
  }
  return contents;
}

/** Returns the texts of a conversation. */
export function textsOf({ messages }: { messages: readonly ImportedMessage[] }): string[] {
  return messages.flatMap(({ parts }) =>
    parts.flatMap((part) => (part.type === 'text' ? part.text : [])),
  );
}

/** Returns the files that a conversation shows. */
export function filesOf({ messages }: { messages: readonly ImportedMessage[] }): string[] {
  const inputs = messages.flatMap(({ parts }) =>
    parts.flatMap((part) => ('input' in part ? part.input : [])),
  );
  return (inputs as { files: { file_path: string }[] }[]).flatMap(({ files }) =>
    files.map((file) => file.file_path),
  );
}
