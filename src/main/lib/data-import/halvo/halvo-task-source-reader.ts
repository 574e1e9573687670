import path from 'node:path';
import { cutText } from '#shared/cut-text.ts';
import type { ImportItemIssue } from '#shared/data-import/issues.ts';
import type { Translator } from '#shared/locale/translate.ts';
import { toReadIssue } from '../foreign-data/conversation-budget.ts';
import { isInsideDirectory, resolvePhysicalDirectory } from '../foreign-data/files.ts';
import type { ConversationRecord } from '../foreign-data/messages.ts';
import {
  type AddIssue,
  type LoadedConversation,
  readWorkspace,
  toIssueItems,
} from '../foreign-data/read-workspace.ts';
import type { PresentedArtifact } from '../foreign-data/choose-placement.ts';
import type { HalvoSource, HalvoSourcePaths } from '../sources/source-paths.ts';
import { selectTaskCandidates } from '../sources/task-ranges.ts';
import type {
  DataImportSource,
  ImportCandidate,
  ReadTasksRequest,
  TaskImportItem,
} from '../workflow/types.ts';
import { buildNotices, type HalvoDataRoot, readHalvoCustomWorkspaceRoot } from './data-root.ts';
import { containerName } from './halvo-format.ts';
import { readPresentedArtifacts } from './presented-artifacts.ts';
import {
  readRunConversationId,
  SUB_CHAT_KEY_PREFIX,
  toScheduledRunRecord,
  toScheduledTaskRecord,
} from './scheduled-records.ts';
import { type HalvoContents, type HalvoSession, readHalvoContents } from './source-contents.ts';
import type { HalvoAutomationRow } from './source-rows.ts';
import { readHalvoTranscriptRecords } from './transcripts.ts';

interface Deps {
  source: HalvoSource;
  sourceInstance: string;
  root: HalvoDataRoot;
  paths: HalvoSourcePaths;
  /** The time zone in which Halvo ran. */
  timeZone: string;
  t: Translator;
}

/** What was done in one folder. */
interface WorkspaceGroup {
  cwd: string | null;
  sessions: HalvoSession[];
  automations: HalvoAutomationRow[];
}

/** What is the same for all folders. */
interface ReadContext {
  /** The sessions that automations have started. */
  scheduled: ReadonlySet<string | null>;
  artifacts: ReadonlyMap<string, readonly PresentedArtifact[]>;
  /** Recognises the workspaces that Halvo creates. */
  isManaged: (directory: string) => boolean;
  signal: AbortSignal;
}

const UNASSIGNED_WORKSPACE_KEY = 'unassigned';
const maxTitleLength = 60;

/** Reads the sessions and automations of Halvo. */
export class HalvoTaskSourceReader implements DataImportSource {
  readonly sourceInstance: string;
  readonly #deps: Deps;
  #contents: HalvoContents | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.sourceInstance = deps.sourceInstance;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    // Every file is closed as soon as it has been read.
  }

  async scanTasks(signal: AbortSignal): Promise<readonly ImportCandidate[]> {
    this.#contents ??= await readHalvoContents(this.#deps.paths, signal);
    const { sessions, automations, runs } = this.#contents;
    const known = new Set(automations.map(({ id }) => id));
    return [
      ...sessions.map(({ id, updatedAt, hasUserText }) => ({
        ...toCandidate('chat', id, updatedAt),
        ...(!hasUserText && { excluded: true }),
      })),
      ...automations.map(({ id, updatedAt, createdAt }) =>
        toCandidate('scheduled_task', id, updatedAt ?? createdAt),
      ),
      ...runs
        .filter(({ automationId }) => known.has(automationId))
        .map(({ threadId, runAt }) => toCandidate('scheduled_run', threadId, runAt)),
    ];
  }

  async *readTasks(request: ReadTasksRequest): AsyncGenerator<TaskImportItem> {
    const { selection, now, signal, isChatImported, setTotal } = request;
    const candidates = await this.scanTasks(signal);
    const { sessions, automations, runs, isComplete } = this.#contents!;
    const chosen = scopedSourceIds(selectTaskCandidates(candidates, selection, now));
    const newSessions = sessions.filter(({ id }) => chosen.chats.has(id) && !isChatImported(id));
    const schedules = automations.filter(({ id }) => chosen.scheduledTasks.has(id));
    setTotal(newSessions.length);
    yield* toIssueItems(await buildNotices(this.#deps.root));
    const { source, t } = this.#deps;
    if (!isComplete) yield* toIssueItems([{ code: 'DATABASE_DAMAGED', item: source.brandName }]);
    const context: ReadContext = {
      scheduled: new Set(runs.map(readRunConversationId)),
      artifacts: await readPresentedArtifacts(this.#deps.paths.artifactIndexRoot, newSessions),
      isManaged: await this.#findManagedWorkspaces(),
      signal,
    };
    const written = new Set<string>();
    for (const [key, group] of collectWorkspaceGroups(newSessions, schedules)) {
      for await (const item of this.#readGroup(key, group, context)) {
        if (item.kind === 'chat') written.add(item.chat.sourceKey);
        yield item;
      }
    }
    yield* this.#readAutomations(schedules, now);
    const hasSession = (id: string) => written.has(id) || isChatImported(id);
    for (const run of runs) {
      const isChosen =
        chosen.scheduledTasks.has(run.automationId) && chosen.scheduledRuns.has(run.threadId);
      if (!isChosen) continue;
      yield { kind: 'scheduled-run', run: toScheduledRunRecord(run, { hasSession, t }) };
    }
  }

  #readGroup(
    sourceKey: string,
    { cwd, sessions, automations }: WorkspaceGroup,
    { scheduled, artifacts, isManaged, signal }: ReadContext,
  ): AsyncGenerator<TaskImportItem> {
    const { source, t } = this.#deps;
    const conversations = sessions.map((session) => ({
      artifacts: artifacts.get(session.id) ?? [],
      load: (addIssue: AddIssue) =>
        this.#loadSessionRecords(session, scheduled.has(session.id), addIssue),
    }));
    const name = cwd
      ? path.basename(cwd)
      : t('dataImport.imported.workspace', { brand: source.brandName });
    const isNeeded = automations.length > 0;
    return readWorkspace({ sourceKey, name, cwd, conversations, isNeeded, isManaged }, signal);
  }

  *#readAutomations(
    automations: readonly HalvoAutomationRow[],
    now: Date,
  ): Generator<TaskImportItem> {
    const { timeZone, t } = this.#deps;
    for (const automation of automations) {
      const issues: ImportItemIssue[] = [];
      const addIssue: AddIssue = (issue) => void issues.push(issue);
      const workspaceSourceKey = toWorkspaceKey(automation);
      const options = { workspaceSourceKey, timeZone, now, t, addIssue };
      yield { kind: 'scheduled-task', task: toScheduledTaskRecord(automation, options) };
      yield* toIssueItems(issues);
    }
  }

  async #findManagedWorkspaces(): Promise<ReadContext['isManaged']> {
    const { workspaceRoot, dataRoot } = this.#deps.paths;
    const customRoot = await readHalvoCustomWorkspaceRoot(dataRoot);
    const roots = customRoot === null ? [workspaceRoot] : [workspaceRoot, customRoot];
    const physical = await Promise.all(roots.map(resolvePhysicalDirectory));
    return (directory) =>
      containerName.test(path.basename(directory)) ||
      physical.some((root) => root !== undefined && isInsideDirectory(root, directory));
  }

  /**
   * A session without a transcript comes without messages, because its files may still be wanted. One whose transcript
   * cannot be read is left out, so that a later import can bring it.
   */
  async #loadSessionRecords(
    session: HalvoSession,
    isScheduledRun: boolean,
    addIssue: AddIssue,
  ): Promise<LoadedConversation | undefined> {
    const { id, name, transcript } = session;
    const item = name ?? id;
    const toConversation = (title: string, records: readonly ConversationRecord[]) => {
      const times = records.flatMap(({ timestamp }) => timestamp || []);
      const createdAt = session.createdAt ?? times[0] ?? session.updatedAt ?? 0;
      const updatedAt = session.updatedAt ?? times.at(-1) ?? createdAt;
      const chat = { sourceKey: id, sourceId: id, name: title, createdAt, updatedAt };
      return {
        chat: { ...chat, ...(isScheduledRun && { isScheduledRun }) },
        subChatSourceKey: SUB_CHAT_KEY_PREFIX + id,
        records,
      };
    };
    const { transcriptFailure } = this.#contents!;
    if (!transcript && transcriptFailure !== undefined) {
      addIssue(toReadIssue(transcriptFailure, item, 'TRANSCRIPT_UNREADABLE'));
      return undefined;
    }
    if (!transcript) {
      addIssue({ code: 'TRANSCRIPT_MISSING', item });
      return toConversation(name ?? this.#deps.t('dataImport.imported.task'), []);
    }
    try {
      const { records, unparsableCount } = await readHalvoTranscriptRecords(transcript.path);
      if (unparsableCount > 0) {
        addIssue({ code: 'TRANSCRIPT_LINES_SKIPPED', item, count: unparsableCount });
      }
      const question = records.find(({ role }) => role === 'user');
      if (question) return toConversation(name ?? toTitle(question.text), records);
      addIssue({ code: 'CONVERSATION_EMPTY', item });
    } catch (error) {
      addIssue(toReadIssue(error, item, 'TRANSCRIPT_UNREADABLE'));
    }
    return undefined;
  }
}

function toCandidate(
  entityType: ImportCandidate['entityType'],
  sourceId: string,
  time: number | null,
): ImportCandidate {
  const range = time !== null && { taskRangeTimestamp: time };
  return { entityType, sourceId, ...range };
}

/** Returns the chosen ids of each kind. */
function scopedSourceIds(candidates: readonly ImportCandidate[]) {
  const idsOf = (type: ImportCandidate['entityType']) =>
    new Set(
      candidates.flatMap(({ entityType, sourceId }) => (entityType === type ? sourceId : [])),
    );
  return {
    chats: idsOf('chat'),
    scheduledTasks: idsOf('scheduled_task'),
    scheduledRuns: idsOf('scheduled_run'),
  };
}

/** Groups sessions and automations by their folder. */
function collectWorkspaceGroups(
  sessions: readonly HalvoSession[],
  automations: readonly HalvoAutomationRow[],
): Map<string, WorkspaceGroup> {
  const groups = new Map<string, WorkspaceGroup>();
  const groupOf = (member: { cwd: string | null }): WorkspaceGroup => {
    const key = toWorkspaceKey(member);
    const group = groups.get(key) ?? { cwd: member.cwd, sessions: [], automations: [] };
    groups.set(key, group);
    return group;
  };
  for (const session of sessions) groupOf(session).sessions.push(session);
  for (const automation of automations) groupOf(automation).automations.push(automation);
  return groups;
}

function toWorkspaceKey({ cwd }: { cwd: string | null }): string {
  return `halvo:workspace:${cwd ?? UNASSIGNED_WORKSPACE_KEY}`;
}

function toTitle(text: string): string {
  return cutText(text.replaceAll(/\s+/g, ' ').trim(), maxTitleLength);
}
