import * as z from 'zod';
import { lowCodeCommands } from '#main/lib/host-tools/registry/relay-protocol.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { FELTO_DESKTOP_LOGIN_ORIGINS, tambloOrigins } from '#shared/profile/origins.ts';

/** A command that has ended. */
export interface CommandLine {
  command: string;
  args: readonly string[];
}

/** Shows a page after a command. */
export interface CommandHook {
  id: string;
  commands: readonly string[];
  /** The arguments with which the command begins. */
  path: readonly string[];
  /** True if the hook also applies when another one has a longer path. */
  isPrefix?: boolean;
  phase: 'after' | 'failed';
  /** Returns false for a command that does not do what the hook is for. */
  isReal?: (line: CommandLine) => boolean;
  /** Returns the address of the page. Throws if the output does not prove that there is one. */
  readPage: (output: unknown, line: CommandLine) => string;
}

const lowCodeOrigins: readonly string[] = Object.values(FELTO_DESKTOP_LOGIN_ORIGINS);
const id = z.string().trim().min(1);
const maxUrlLength = 8192;
export const pageUrl = z.string().max(maxUrlLength).refine(isPageUrl);

const resource = z.looseObject({
  baseId: id.nullish(),
  nodeId: id.nullish(),
});
const stepSchema = z.looseObject({
  tool: z.string().optional(),
  result: z.looseObject({ data: resource.nullish() }).nullish(),
});
/** What the workspace tool reports about a base, a dashboard or another node. */
const nodeSchema = z.looseObject({
  success: z.literal(true),
  data: resource.extend({
    result: resource.nullish(),
    // Commands of several steps repeat the id of the base in these.
    resolved: resource.nullish(),
    checkpoint: resource.nullish(),
    verification: resource.nullish(),
    knownSideEffects: z.array(resource).nullish(),
    steps: z.array(stepSchema).nullish(),
  }),
});
const applicationSchema = z.looseObject({
  success: z.literal(true),
  adminUrl: pageUrl.refine((url) => lowCodeOrigins.includes(new URL(url).origin)),
});

/** The kinds of documents with pages of their own, besides bases and dashboards. */
const documentKinds = ['doc', 'sheet', 'slides', 'mindmap', 'whiteboard'];

const nodePaths = [
  ['kpw-velkra-base-create-open-node', 'base', 'create'],
  ['kpw-velkra-base-bootstrap-open-node', '+base-bootstrap'],
  ['kpw-velkra-dashboard-create-open-node', 'dashboard', 'create'],
  ...documentKinds.map((kind) => [`kpw-velkra-${kind}-create-open-node`, kind, 'create']),
] as const;

/** Show what a command has created. */
export const creationHooks: readonly CommandHook[] = [
  ...nodePaths.map(([id, ...path]): CommandHook => ({
    id: id!,
    commands: ['kpw'],
    path: ['velkra', ...path],
    phase: 'after',
    isReal: isRealCreation,
    readPage: readNodePage,
  })),
  {
    id: 'ruzidedid-create-app-open-admin',
    commands: lowCodeCommands,
    path: ['create-app'],
    phase: 'after',
    isReal: isRealCreation,
    readPage: (output) => applicationSchema.parse(output).adminUrl,
  },
];

/** Options with which a command creates nothing. Some can be switched off, as in "--dry-run=false". */
const simulation =
  /^(?:--(?:help|dry-run|mock)|-h)(?!=(?:[Ff]alse|FALSE|[Ff]|0)$)(?:=|$)|^(?:--version|-V)(?:=|$)/;

/** Returns whether the command does not only pretend to create something. */
function isRealCreation({ args }: CommandLine): boolean {
  return !args.some((arg) => simulation.test(arg));
}

/** Returns the only JSON object of an output. Lines before and after it are skipped. */
export function findJsonObject(output: string): Record<string, unknown> | undefined {
  const start = output.search(/^[ \t]*\{/m);
  const value = start < 0 ? undefined : parseJson(output.slice(start, output.lastIndexOf('}') + 1));
  return isRecord(value) ? value : undefined;
}

function readNodePage(output: unknown): string {
  const { data } = nodeSchema.parse(output);
  const { result, resolved, checkpoint, verification, knownSideEffects, steps } = data;
  const node = data.baseId ?? data.nodeId ?? result?.baseId ?? result?.nodeId;
  if (!node) throw new Error('The output names no new document');
  const created = steps?.filter(({ tool }) => tool === 'create_base' || tool === 'create_table');
  const others = [
    result,
    resolved,
    checkpoint,
    verification,
    ...(knownSideEffects ?? []),
    ...(created ?? []).map((step) => step.result?.data),
  ];
  if (data.baseId && others.some((other) => other?.baseId && other.baseId !== data.baseId)) {
    throw new Error('The output names several new documents');
  }
  // The output names addresses too, but they could lead anywhere.
  return `${tambloOrigins.docs}/i/nodes/${encodeURIComponent(node)}`;
}

/** Refuses templates such as "https://docs.example/nodes/{id}" or "…/nodes/:id" too. */
function isPageUrl(text: string): boolean {
  if (/[\s\p{Cc}]/u.test(text) || !URL.canParse(text)) return false;
  const { protocol, username, password, pathname } = new URL(text);
  if (protocol !== 'https:' || username || password) return false;
  try {
    return !/[{}<>]|\/:[a-z_]\w*(?:[/?#]|$)/i.test(decodeURIComponent(pathname));
  } catch {
    return false;
  }
}
