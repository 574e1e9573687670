import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type {
  DataImportSource,
  ImportedChat,
  ImportedMessage,
  ImportedScheduledRun,
  ImportedScheduledTask,
  TaskImportItem,
} from '../types.ts';
import { createWorkspaceManifest } from '../workspace-manifest.ts';

interface SampleOptions {
  /** The folder of the source's program. */
  home: string;
  chats?: number;
  messages?: number;
  schedules?: number;
  /** Changes the items before they are read. */
  change?: (item: TaskImportItem) => TaskImportItem | undefined;
}

const createdAt = Date.UTC(2026, 0, 5, 9);
const messagesPerItem = 200;

/** Takes long enough to be killed in the middle. */
export const killSample = { chats: 8, messages: 120, schedules: 12 };

/** A source whose tasks share one workspace. Each names the one before it as its origin. */
export function createSampleSource(options: SampleOptions): DataImportSource {
  const { home, chats = 3, messages = 4, schedules = 0, change = (item) => item } = options;
  const workspace = path.join(home, 'project');
  mkdirSync(path.join(workspace, 'notes'), { recursive: true });
  writeFileSync(path.join(workspace, 'notes/report.md'), 'Up by 4 %');
  writeFileSync(path.join(workspace, 'budget.csv'), '1;2');

  async function* readTasks({
    isChatImported,
    setTotal,
  }: Parameters<DataImportSource['readTasks']>[0]) {
    setTotal(chats);
    const manifest = await createWorkspaceManifest(workspace);
    const placement = { kind: 'managed' as const, sourcePath: workspace, manifest };
    yield* pass({ kind: 'workspace', workspace: { sourceKey: 'w', name: 'Sales', placement } });
    // The newest comes first, before the one that it refers to.
    for (let index = chats - 1; index >= 0; index -= 1) {
      const chat = sampleChat(index);
      if (isChatImported(chat.sourceKey)) continue;
      yield* pass({ kind: 'chat', chat });
      for (let first = 0; first < messages; first += messagesPerItem) {
        const length = Math.min(messagesPerItem, messages - first);
        const batch = Array.from({ length }, (_, offset) => sampleMessage(first + offset));
        const subChatSourceKey = chat.subChats[0]!.sourceKey;
        yield* pass({ kind: 'messages', subChatSourceKey, messages: batch });
      }
    }
    yield* readSchedules();
  }

  function* readSchedules(): Generator<TaskImportItem> {
    const keys = Array.from({ length: schedules }, (_, index) => `t${index}`);
    for (const key of keys) yield* pass({ kind: 'scheduled-task', task: sampleSchedule(key) });
    for (const key of keys) yield* pass({ kind: 'scheduled-run', run: sampleRun(key) });
  }

  function* pass(item: TaskImportItem) {
    const changed = change(item);
    if (changed) yield changed;
  }

  function sampleMessage(index: number): ImportedMessage {
    const isQuestion = index % 2 === 0;
    const text = isQuestion
      ? `Question ${index} about ${path.join(workspace, 'budget.csv')}`
      : `The answer is in ${path.join(workspace, 'notes/report.md')}.`;
    return {
      role: isQuestion ? 'user' : 'assistant',
      parts: [{ type: 'text', text }],
      createdAt: createdAt + index * 1000,
    };
  }

  return {
    sourceInstance: 'sample',
    scanTasks: async () => [],
    readTasks,
    [Symbol.asyncDispose]: async () => {},
  };
}

function sampleChat(index: number): ImportedChat {
  const times = { createdAt, updatedAt: createdAt + 60_000 };
  return {
    sourceKey: `c${index}`,
    sourceId: `c${index}`,
    workspaceSourceKey: 'w',
    ...(index > 0 && { sourceChatSourceKey: `c${index - 1}` }),
    name: `Task ${index}`,
    ...times,
    subChats: [{ sourceKey: `s${index}`, sourceId: `s${index}`, ...times }],
  };
}

function sampleSchedule(key: string): ImportedScheduledTask {
  return {
    sourceKey: key,
    sourceId: key,
    workspaceSourceKey: 'w',
    name: key,
    description: null,
    enabled: true,
    deleteAfterRun: null,
    missedRunPolicy: 'prompt',
    schedule: JSON.stringify({ kind: 'cron', expr: '0 9 * * *' }),
    payload: JSON.stringify({ kind: 'agentTurn', message: 'Go' }),
    sourceChatSourceKey: null,
    sourceSubChatSourceKey: null,
    createdAt,
    updatedAt: createdAt,
    deletedAt: null,
  };
}

function sampleRun(key: string): ImportedScheduledRun {
  return {
    sourceKey: `run-${key}`,
    sourceId: `run-${key}`,
    taskSourceKey: key,
    chatSourceKey: 'c0',
    subChatSourceKey: 's0',
    runAt: createdAt,
    durationMs: null,
    status: 'ok',
    error: null,
    trigger: 'scheduled',
    createdAt,
  };
}
