import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { CallToolResult } from '@modelcontextprotocol/server';
import * as z from 'zod';
import { guardCurrentIdentity } from '#main/auth/identity/scope.ts';
import {
  type BuiltinTool,
  defineBuiltinTool,
} from '#main/lib/host-tools/registry/builtin-tool-registry.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { notGuests } from '#main/lib/host-tools/registry/tool-declaration.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorCode, errorMessage, hasErrorCode } from '#shared/errors.ts';
import {
  dashboardBlockSchema,
  type DashboardContent,
  givenContentSchema,
} from '#shared/dashboards/content.ts';
import { describeRefresh } from '#shared/dashboards/describe-refresh.ts';
import type { RefreshPlan } from '#shared/dashboards/records.ts';
import { announceDashboard } from './dashboard-changes.ts';
import type { Dashboards } from './dashboards.ts';
import {
  changesRefresh,
  prepareRefresh,
  readGivenContent,
  removeTemporaryFiles,
  temporaryFile,
} from './given-content.ts';
import { findDataFolder, folderSetting } from './refreshes.ts';
import { DashboardError } from './storage/errors.ts';
import { executeDashboardStorage } from './storage/execute-storage.ts';
import { writeDashboardSource } from './storage/snapshots.ts';
import type { DashboardStorageGuard, DashboardStorageOperation } from './storage/types.ts';

export const dashboardToolName = 'profile_business_dashboard';

/** An agent that reads a dashboard needs its form, not thousands of rows. */
const maxReadRows = 20;

const inputSchema = z.object({
  operation: z.enum([
    'list',
    'read',
    'create',
    'update',
    'addBlock',
    'replaceBlock',
    'show',
    'refresh',
    'scheduleRefresh',
    'fetch',
  ]),
  id: z.string().optional().describe('The dashboard, for all but "list" and "create"'),
  name: z.string().trim().min(1).max(200).optional().describe('A short title, for "create"'),
  content: givenContentSchema.optional().describe('What to show, if it is short'),
  file: z
    .string()
    .optional()
    .describe(
      'A JSON file in the task’s folder that holds the content, or the block. Prefer it: a script computes it',
    ),
  script: z
    .string()
    .optional()
    .describe(
      `The script in the task’s folder that has written "file". Refreshes run it again, so let it read the data by relative paths and write "${temporaryFile}"`,
    ),
  block: dashboardBlockSchema
    .optional()
    .describe('For "addBlock" and "replaceBlock", if it is short'),
  position: z
    .int()
    .min(1)
    .optional()
    .describe('The block to replace, or the place of the new one, counted from 1. Default: last'),
  recipe: z
    .string()
    .max(4000)
    .optional()
    .describe('For a single block: how a refresh makes it. It is added to the recipe'),
  time: z
    .string()
    .regex(/^([01]\d|2[0-3]):[0-5]\d$/)
    .optional()
    .describe('For "scheduleRefresh", such as "08:00"'),
  weekday: z.int().min(0).max(6).optional().describe('0 is Sunday. Without it, every day'),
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
});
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
2. Call "create" with "name", "file" and "script". This also removes the file with the content.
3. Say in two sentences what stands out and what was missing or doubtful in the data.
A good dashboard answers a question at a glance: first 3 to 5 "figures" with their "change", then 1 to 4 charts ("line" for time, "bar" for a ranking of up to 12, "column" for periods, "doughnut" for up to 5 shares), then the table with what somebody has to act on. Write all texts in the user's language. Invent nothing, and leave out what the data does not say.
Always fill "recipe", so that a refresh makes the same dashboard from new data.
To refresh one, call "refresh" and do what it answers. To change one block, use "addBlock" or "replaceBlock" instead of writing all anew.
To have it refreshed every day or week, call "scheduleRefresh"; the user approves it then. That makes a scheduled task, which you change or remove like others.`;

const ownPageHint =
  'This dashboard has a page of its own: "fetch" its folder, change the data there, and "update" it with "dir"';

type Agent = Pick<Dashboards, 'repository' | 'service'>;

interface Deps {
  /** Returns the dashboards for the calling turn. Throws "disabled" if it may not use them. */
  connect: (call: HostToolCall) => Agent;
  isVisible: BuiltinTool['isVisible'];
  /** Called before anything is published. */
  prepareRoot: (assertActive: () => void) => Promise<void>;
  /** Shows a plan to the user and carries it out. Returns the refusal, if they refuse. */
  scheduleRefresh: (plan: RefreshPlan, call: HostToolCall) => Promise<string | undefined>;
  /** Shows the user what scheduled refreshes would do from now on. Returns the refusal, if they refuse. */
  confirmRefresh: (change: RefreshChange, call: HostToolCall) => Promise<string | undefined>;
}

export interface RefreshChange {
  name: string;
  before: string;
  after: string;
}

export function createDashboardTool(deps: Deps): BuiltinTool {
  const seen = new SeenVersions();
  return defineBuiltinTool({
    name: dashboardToolName,
    title({ operation }) {
      if (operation === 'create') return 'makeDashboard';
      return operation === 'list' || operation === 'read' ? 'readDashboard' : 'updateDashboard';
    },
    icon: 'chart',
    subject: ({ name }) => name,
    link: ({ operation }) =>
      operation === 'list' || operation === 'read' || operation === 'fetch'
        ? undefined
        : 'dashboard',
    audience: notGuests,
    isForMainAgent: true,
    // It changes nothing but what the user sees beside the conversation.
    needsApproval: false,
    readsOwnersData: true,
    description,
    input: inputSchema,
    isVisible: deps.isVisible,
    async run(args, call) {
      try {
        return answer(await execute(args, call, deps, seen));
      } catch (error) {
        return failure(error, dashboardToolName, args, call);
      }
    },
  });
}

async function execute(
  input: Input,
  call: HostToolCall,
  { connect, prepareRoot, scheduleRefresh, confirmRefresh }: Deps,
  seen: SeenVersions,
): Promise<unknown> {
  const agent = connect(call);
  const { repository, service } = agent;
  const { operation, name } = input;
  const guard: DashboardStorageGuard = {
    root: repository.root,
    assertActive: guardCurrentIdentity(),
    workspaces: [call.cwd],
  };
  if (operation === 'list') {
    const { dashboards, total } = await service.read();
    return { total, dashboards: dashboards.map((each) => ({ ...each, coverUrl: undefined })) };
  }
  const isPublishing = ['create', 'update', 'addBlock', 'replaceBlock'].includes(operation);
  if (isPublishing) await prepareRoot(guard.assertActive);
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
    case 'refresh': {
      const item = await repository.get(id);
      const content = await repository.content(item);
      if (!content) return refuse(ownPageHint);
      seen.note(call, id, version);
      const folder = await findDataFolder(repository, item);
      return { id, version, folder, ...(await prepareRefresh(content, folder, call)) };
    }
    case 'scheduleRefresh': {
      const { time, weekday } = input;
      if (!time) return refuse('"time" is missing');
      const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
      const plan: RefreshPlan = { id, time, weekday, timeZone, access: 'folder' };
      const refusal = await scheduleRefresh(plan, call);
      if (refusal) return refuse(refusal);
      return { ok: true, note: 'It is refreshed while the application is open at that time' };
    }
    case 'show':
      return show(agent, id, call, { ok: true, dashboard_id: id, version });
    case 'addBlock':
    case 'replaceBlock':
    case 'update': {
      const basis = input.expectedVersion ?? seen.find(call, id);
      if (basis === undefined) return refuse('Call "read" first: an update replaces what is there');
      const target = { operation: 'update', id, expectedVersion: basis } as const;
      return updateContent(target, input, call, agent, guard, seen, confirmRefresh);
    }
    case 'fetch': {
      const out = input.out ? path.resolve(call.cwd, input.out) : '';
      const fetched = await executeDashboardStorage({ operation, id, out }, guard);
      if (fetched.ok) seen.note(call, id, fetched.version);
      return fetched;
    }
  }
}

/** Replaces the content of a dashboard, or some of it, and shows it. */
async function updateContent(
  target: Extract<Target, { operation: 'update' }>,
  input: Input,
  call: HostToolCall,
  agent: ReturnType<Deps['connect']>,
  guard: DashboardStorageGuard,
  seen: SeenVersions,
  confirmRefresh: Deps['confirmRefresh'],
): Promise<unknown> {
  const { id } = target;
  const { repository, service } = agent;
  const prepared = await service.prepareContentChange(id, () => !call.signal.aborted);
  const item = await repository.get(id);
  const previous = await repository.content(item);
  if (!previous && !input.dir) return refuse(ownPageHint);
  const given = await publish(target, input, input.name ?? item.name, call, guard, {
    directory: repository.directory(id),
    content: previous,
    async confirm(next) {
      // Nobody watches the scheduled refreshes, and they may do more than the agent may now.
      if (item.scheduledTaskId === null || !changesRefresh(previous!, next)) return undefined;
      const [before, after] = [describeRefresh(previous!), describeRefresh(next)];
      return confirmRefresh({ name: item.name, before, after }, call);
    },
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

type Target =
  | { operation: 'create' }
  | { operation: 'update'; id: string; expectedVersion: number };

/** Publishes the given content, or the folder with a page that the agent has written. */
async function publish(
  target: Target,
  input: Input,
  name: string,
  call: HostToolCall,
  guard: DashboardStorageGuard,
  previous?: {
    directory: string;
    content: DashboardContent | undefined;
    /** Returns the user's refusal, if they do not want the new content. */
    confirm: (next: DashboardContent) => Promise<string | undefined>;
  },
) {
  const { dir } = input;
  const run = (folder: string, changes: Partial<DashboardStorageGuard>) => {
    const operation: Extract<DashboardStorageOperation, { dir: string }> = {
      ...target,
      dir: folder,
    };
    return executeDashboardStorage(operation, { ...guard, ...changes });
  };
  if (dir) return run(path.resolve(call.cwd, dir), { needsOwnPage: true });
  const given = await readGivenContent(input, call.cwd, previous?.content);
  // Nobody watches a scheduled run. What it has read must not decide what the next ones do.
  const isScheduledRun = call.visibility.requester === 'schedule';
  const { recipe, script } = (isScheduledRun && previous?.content) || given;
  const content = { ...given, recipe, script };
  const refusal = await previous?.confirm(content);
  if (refusal) return refuse(refusal);
  const folder = await mkdtemp(path.join(tmpdir(), 'dashboard-'));
  try {
    await writeDashboardSource(folder, { name, content }, previous?.directory);
    const published = await run(folder, { workspaces: [folder] });
    if (published.ok) await removeTemporaryFiles(call.cwd, input);
    return published;
  } finally {
    await rm(folder, { recursive: true, force: true });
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
  return { ...content, script: content.script?.name, blocks };
}

function refuse(message: string) {
  const error = { code: 'invalid_arguments', message, recoverable: true };
  return { ok: false as const, error };
}

function answer(result: unknown): CallToolResult {
  const isError = typeof result === 'object' && result !== null && 'ok' in result && !result.ok;
  return { content: [{ type: 'text', text: JSON.stringify(result) }], ...(isError && { isError }) };
}

const log = createCategoryLogger('Dashboards');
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
  const details = {
    code,
    message: errorMessage(error),
    operation: args.operation,
    ...diagnostic,
    ...extra,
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
