import { mkdtemp, realpath, rm, unlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { guardCurrentIdentity } from '#main/auth/identity/scope.ts';
import type { BuiltinTool } from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { notGuests } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { errorResult, toInputSchema } from '#main/lib/host-tools/registry/tool-results.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { readContainedFile } from '#main/lib/system/contained-files.ts';
import { cutText } from '#shared/cut-text.ts';
import { errorCode, errorMessage, hasErrorCode } from '#shared/errors.ts';
import {
  type DashboardContent,
  dashboardContentSchema,
} from '#shared/growth/dashboards/content.ts';
import type { AgentScheduleChanges } from './agent-schedule.ts';
import { announceDashboard } from './dashboard-changes.ts';
import type { Dashboards } from './dashboards.ts';
import { findDataFolder, folderSetting } from './refreshes.ts';
import { scheduleMutationSchema } from './schedule-change.ts';
import { DashboardError } from './storage/errors.ts';
import { executeDashboardStorage } from './storage/execute-storage.ts';
import { writeDashboardSource } from './storage/snapshots.ts';
import type { DashboardStorageGuard, DashboardStorageOperation } from './storage/types.ts';

export const dashboardToolName = 'profile_business_dashboard';

const maxContentBytes = 20 * 1024 * 1024;
/** The agent may not delete files by itself, least of all during a refresh that nobody watches. */
const temporaryFile = 'dashboard-content.json';
/** An agent that reads a dashboard needs its form, not thousands of rows. */
const maxReadRows = 20;

const dataOperations = ['list', 'read', 'create', 'update', 'show', 'fetch'] as const;
const scheduleOperations = [
  'prepareScheduleChange',
  'attachTask',
  'completeScheduleChange',
  'mountTask',
  'unmountTask',
] as const;

const inputSchema = z.object({
  operation: z.enum([...dataOperations, ...scheduleOperations]),
  id: z.string().optional().describe('The dashboard, for all but "list" and "create"'),
  name: z.string().trim().min(1).max(200).optional().describe('A short title, for "create"'),
  content: dashboardContentSchema.optional().describe('What to show, if it is short'),
  file: z
    .string()
    .optional()
    .describe(
      'A JSON file in the task’s folder that holds the content. Prefer it: a script computes it',
    ),
  dir: z
    .string()
    .optional()
    .describe(
      'In place of the content: a folder that "fetch" has copied, with a page of your own that its manifest.json names as "entry"',
    ),
  out: z.string().optional().describe('The new folder that "fetch" copies the dashboard to'),
  usesThisFolder: z
    .boolean()
    .optional()
    .describe(
      'For an "update" whose data now lies in this task’s folder, and no longer in "folder"',
    ),
  expectedVersion: z
    .int()
    .optional()
    .describe('The version that an update is based on. Default: the one that you have last read'),
  taskId: z.string().optional(),
  mutation: scheduleMutationSchema.optional(),
});
/** For agents that cannot schedule anything. */
const dataInputSchema = inputSchema
  .omit({ taskId: true, mutation: true })
  .extend({ operation: z.enum(dataOperations) });
type Input = z.infer<typeof inputSchema>;

/** Remembers which version of a dashboard each agent has last seen, so that none overwrites what it does not know. */
class SeenVersions {
  readonly #versions = new Map<string, number>();

  note({ turnId, subChatId }: HostToolCall, id: string, version: number): void {
    for (const reader of [turnId, subChatId]) this.#versions.set(`${reader} ${id}`, version);
  }

  /** A turn that has not read the dashboard itself knows what its conversation has seen. */
  find({ turnId, subChatId }: HostToolCall, id: string): number | undefined {
    return this.#versions.get(`${turnId} ${id}`) ?? this.#versions.get(`${subChatId} ${id}`);
  }
}

const description = `Makes and updates the user's dashboards: figures, charts and tables that open beside the conversation. You give the data and the application draws it, so write no HTML.
How to make one:
1. Read every source. Compute all numbers with a script, never in your head, and write the content as JSON to the file "${temporaryFile}" in the task's folder. Put numbers as numbers, missing ones as null, money with its currency as "format", and percentages as fractions. Years, order numbers and other codes are texts. Dates are texts such as "2026-11-30".
2. Call "create" with "name" and "file". This also removes the file.
3. Say in two sentences what stands out and what was missing or doubtful in the data.
A good dashboard answers a question at a glance: first 3 to 5 "figures" with their "change", then 1 to 4 charts ("line" for time, "bar" for a ranking of up to 12, "column" for periods, "doughnut" for up to 5 shares), then the table with what somebody has to act on. Write all texts in the user's language. Invent nothing, and leave out what the data does not say.
Always fill "recipe", so that a refresh makes the same dashboard from new data. To refresh one, call "read", follow its recipe with the data as it is now in its "folder", keep the blocks and their order, and call "update".
The user has it refreshed with "Refresh daily" or "Refresh weekly" in the dashboard's own menu. You cannot set that up; tell them where it is if they ask for it.`;

const ownPageHint =
  'This dashboard has a page of its own: "fetch" its folder, change the data there, and "update" it with "dir"';

type Agent = Pick<Dashboards, 'repository' | 'service'>;

interface Deps {
  /** Returns the dashboards for the calling turn. Throws "disabled" if it may not use them. */
  connect: (call: HostToolCall) => Agent;
  isVisible: BuiltinTool['isVisible'];
  /** Called before anything is published. */
  prepareRoot: (assertActive: () => void) => Promise<void>;
  /** Absent where agents cannot schedule anything. */
  schedules?: AgentScheduleChanges;
}

export function createDashboardTool(deps: Deps): BuiltinTool {
  const { schedules } = deps;
  const seen = new SeenVersions();
  const getSchema = () => (schedules ? inputSchema : dataInputSchema);
  return {
    name: dashboardToolName,
    title({ operation }) {
      if (operation === 'create') return 'makeDashboard';
      return operation === 'list' || operation === 'read' ? 'readDashboard' : 'updateDashboard';
    },
    icon: 'chart',
    subject: ({ name }) => name,
    link: ({ operation }) =>
      operation === 'create' || operation === 'update' || operation === 'show'
        ? 'dashboard'
        : undefined,
    audience: notGuests,
    // It changes nothing but what the user sees beside the conversation.
    needsApproval: false,
    readsOwnersData: true,
    description,
    // Other editions never ask for it.
    get inputSchema() {
      return toInputSchema(getSchema());
    },
    isVisible: deps.isVisible,
    async run(args, call) {
      try {
        const parsed = getSchema().safeParse(args);
        if (!parsed.success) return errorResult(z.prettifyError(parsed.error));
        return answer(await execute(parsed.data as Input, call, deps, seen));
      } catch (error) {
        return failure(error, dashboardToolName, args, call);
      }
    },
  };
}

async function execute(
  input: Input,
  call: HostToolCall,
  { connect, prepareRoot, schedules }: Deps,
  seen: SeenVersions,
): Promise<unknown> {
  const agent = connect(call);
  const { repository, service } = agent;
  const { operation, name, taskId, mutation } = input;
  const guard: DashboardStorageGuard = {
    root: repository.root,
    assertActive: guardCurrentIdentity(),
    workspaces: [call.cwd],
  };
  const isCurrent = (): boolean => !call.signal.aborted;
  if (operation === 'list') {
    const { dashboards, total } = await service.read();
    return { total, dashboards: dashboards.map((each) => ({ ...each, coverUrl: undefined })) };
  }
  if (operation === 'create' || operation === 'update') await prepareRoot(guard.assertActive);
  if (operation === 'create') {
    if (!name && !input.dir) return refuse('A new dashboard needs a "name"');
    const created = await publish({ operation: 'create' }, input, name ?? '', call, guard);
    if (!created.ok) return created;
    seen.note(call, created.dashboard_id, created.version);
    await rememberFolder(agent, created.dashboard_id, call);
    return show(agent, created.dashboard_id, call, created);
  }
  const found = await executeDashboardStorage({ operation: 'status', id: input.id ?? '' }, guard);
  if (!found.ok) return found;
  const { id, version } = found.data;
  const expectedVersion = input.expectedVersion ?? version;
  switch (operation) {
    case 'read': {
      const item = await repository.get(id);
      const content = await repository.content(item);
      const { name: shownName } = await service.summarize(item);
      const folder = await findDataFolder(repository, item);
      const { updatedAt } = item;
      seen.note(call, id, version);
      return { id, version, name: shownName, updatedAt, folder, content: shorten(content) };
    }
    case 'show':
      return show(agent, id, call, { ok: true, dashboard_id: id, version });
    case 'update': {
      const basis = input.expectedVersion ?? seen.find(call, id);
      if (basis === undefined) return refuse('Call "read" first: an update replaces what is there');
      const prepared = await service.prepareContentChange(id, isCurrent);
      const item = await repository.get(id);
      const target = { operation, id, expectedVersion: basis } as const;
      const previous = await repository.content(item);
      if (!previous && !input.dir) return refuse(ownPageHint);
      const given = await publish(target, input, name ?? item.name, call, guard, {
        directory: repository.directory(id),
        recipe: previous?.recipe,
      });
      if (!given.ok) return given;
      seen.note(call, id, given.version);
      if (input.usesThisFolder) await rememberFolder(agent, id, call);
      try {
        return await show(agent, id, call, given, prepared);
      } catch (error) {
        if (!hasErrorCode(error, 'conflict')) throw error;
        // The new content is there, but another conversation has taken over the dashboard meanwhile.
        announceDashboard({ id });
        return { ...given, shown: 'in another conversation' };
      }
    }
    case 'fetch': {
      const out = input.out ? path.resolve(call.cwd, input.out) : '';
      const fetched = await executeDashboardStorage({ operation, id, out }, guard);
      if (fetched.ok) seen.note(call, id, fetched.version);
      return fetched;
    }
    case 'prepareScheduleChange':
      return schedules?.prepare(call.subChatId, agent, id, isCurrent);
    case 'attachTask':
      return schedules?.attach(agent, id, taskId ?? null, isCurrent);
    case 'completeScheduleChange':
      if (!taskId || !mutation) return refuse('"taskId" and "mutation" are required');
      return schedules?.complete(call.subChatId, agent, { id, taskId, mutation }, isCurrent);
    case 'mountTask':
      return executeDashboardStorage(
        { operation, id, taskId: taskId ?? '', expectedVersion },
        guard,
      );
    case 'unmountTask':
      return executeDashboardStorage({ operation, id, expectedVersion }, guard);
  }
}

type Target =
  | { operation: 'create' }
  | { operation: 'update'; id: string; expectedVersion: number };

/** Publishes the given content, or the folder with a page that the agent has written. */
async function publish(
  target: Target,
  { dir, content, file }: Input,
  name: string,
  call: HostToolCall,
  guard: DashboardStorageGuard,
  previous?: { directory: string; recipe: string | undefined },
) {
  const run = (folder: string, workspaces = guard.workspaces) => {
    const operation: Extract<DashboardStorageOperation, { dir: string }> = {
      ...target,
      dir: folder,
    };
    return executeDashboardStorage(operation, { ...guard, workspaces });
  };
  if (dir) return run(path.resolve(call.cwd, dir));
  const given = content ?? (await readContent(call.cwd, file));
  const folder = await mkdtemp(path.join(tmpdir(), 'dashboard-'));
  try {
    const kept = { recipe: previous?.recipe, ...given };
    await writeDashboardSource(folder, { name, content: kept }, previous?.directory);
    const published = await run(folder, [folder]);
    if (published.ok && !content && file) await removeTemporaryFile(path.resolve(call.cwd, file));
    return published;
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function readContent(cwd: string, file: string | undefined): Promise<DashboardContent> {
  if (!file) throw new TypeError('Give the dashboard’s data as "content" or "file"');
  const member = path.relative(cwd, path.resolve(cwd, file)).split(path.sep).join('/');
  // The user may have chosen a link to a folder.
  const bytes = await readContainedFile(await realpath(cwd), member, maxContentBytes);
  const parsed = dashboardContentSchema.safeParse(parseFile(file, bytes));
  if (!parsed.success)
    throw new TypeError(`${file}: ${cutText(z.prettifyError(parsed.error), 2000)}`);
  return parsed.data;
}

async function removeTemporaryFile(file: string): Promise<void> {
  if (path.basename(file) !== temporaryFile) return;
  try {
    await unlink(file);
  } catch (error) {
    log.warn('Failed to remove the file with the content of a dashboard', { error });
  }
}

function parseFile(file: string, bytes: Uint8Array): unknown {
  try {
    // Skips the byte order mark that some programs write.
    return JSON.parse(new TextDecoder().decode(bytes));
  } catch (error) {
    // Scripts write missing numbers so, and JSON has no word for them.
    const hint = 'Write missing numbers as null, not as NaN';
    throw new TypeError(`${file}: ${errorMessage(error)}. ${hint}`, { cause: error });
  }
}

/** A refresh works where the data lies, also after another conversation has shown the dashboard. */
async function rememberFolder({ repository }: Agent, id: string, { cwd }: HostToolCall) {
  await repository.updateSetting(id, { operation: 'set', key: folderSetting, value: cwd });
}

async function show(
  { service }: Agent,
  id: string,
  { chatId, subChatId, signal, visibility }: HostToolCall,
  result: { ok: true; dashboard_id: string; version: number },
  prepared?: Awaited<ReturnType<Agent['service']['prepareContentChange']>>,
) {
  const isScheduledRun = visibility.requester === 'schedule';
  const conversation = { chatId, subChatId, isScheduledRun };
  const { item } = await service.show(id, conversation, () => !signal.aborted, prepared);
  const { name } = await service.summarize(item);
  announceDashboard({ id, name, ...(!isScheduledRun && { showIn: chatId }) });
  return {
    ...result,
    name,
    shown: isScheduledRun ? 'in the dashboards' : 'beside the conversation',
  };
}

function shorten(content: DashboardContent | undefined) {
  if (!content) return ownPageHint;
  const blocks = content.blocks.map((block) =>
    block.type === 'table' && block.rows.length > maxReadRows
      ? { ...block, rows: block.rows.slice(0, maxReadRows), totalRows: block.rows.length }
      : block,
  );
  return { ...content, blocks };
}

function refuse(message: string) {
  return { ok: false, error: { code: 'invalid_arguments', message, recoverable: true } };
}

function answer(result: unknown): CallToolResult {
  const isError = typeof result === 'object' && result !== null && 'ok' in result && !result.ok;
  return { content: [{ type: 'text', text: JSON.stringify(result) }], ...(isError && { isError }) };
}

const log = createCategoryLogger('Dashboards');
const recovery =
  'Verify preparation and a successful scheduled-task tool receipt from this same turn, then re-read the actual task. Without matching execution evidence, report that delivery registration was not completed. Do not repeat, delete or recreate the task just to register a conversation.';

/** Turns a failed call into a result that the agent can act on. */
export function failure(
  error: unknown,
  toolName: string,
  args: Record<string, unknown>,
  { chatId, subChatId, turnId }: Pick<HostToolCall, 'chatId' | 'subChatId' | 'turnId'>,
  extra: Record<string, unknown> = {},
): CallToolResult {
  const code = errorCode(error) ?? 'failed';
  const diagnostic = error instanceof DashboardError ? error.diagnostic : undefined;
  const isUnproven = args.operation === 'completeScheduleChange' && code === 'conflict';
  const details = {
    code,
    message: errorMessage(error),
    operation: args.operation,
    ...diagnostic,
    ...extra,
    ...(isUnproven && { recovery }),
  };
  const slug = args.dashboard_slug ?? args.dashboard_id ?? args.id;
  log.warn('Dashboard tool call failed', {
    toolName,
    chatId,
    subChatId,
    sourceTurnId: turnId,
    code,
    operation: args.operation,
    ...(typeof slug === 'string' && { dashboardSlug: slug.slice(0, 300) }),
    ...(!(error instanceof z.ZodError) && { error }),
  });
  return { isError: true, content: [{ type: 'text', text: JSON.stringify(details) }] };
}
