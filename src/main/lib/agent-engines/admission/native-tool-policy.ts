import { isRecord } from '#shared/json.ts';
import type { EngineId } from '../events/engine-session.ts';

type Verification = 'verified' | 'unverified';

interface EngineSafetyCapabilities {
  /** Says whether the engine's own shell can be hidden from the model, and whether a call of it can be refused. */
  nativeShell: { schemaRemoval: Verification; callDeny: Verification };
  /** The engine's own tools that do the work of a host tool. "*" stands for all of them. */
  nativeDenyNames: Readonly<Record<string, readonly string[]>>;
  /** True if the engine may run a conversation whose commands must stay in the sandbox. */
  vzxAccess: boolean;
}

const withoutNativeTools: EngineSafetyCapabilities = {
  nativeShell: { schemaRemoval: 'verified', callDeny: 'verified' },
  nativeDenyNames: { '*': ['*'] },
  vzxAccess: true,
};

export const ENGINE_SAFETY_CAPABILITIES: Record<EngineId, EngineSafetyCapabilities> = {
  'dovri-cli': withoutNativeTools,
  vudivadaz: withoutNativeTools,
  opencode: withoutNativeTools,
  codex: withoutNativeTools,
  zid: {
    nativeShell: { schemaRemoval: 'unverified', callDeny: 'unverified' },
    nativeDenyNames: {},
    vzxAccess: false,
  },
};

export interface NativeToolPolicyInput {
  engine: EngineId;
  interactionMode: 'agent' | 'plan';
  deniedToolNames: readonly string[];
  currentMcpToolNames: readonly string[];
}

interface NativeToolPolicy {
  readonly engine: EngineId;
  readonly hostEnforcedToolNames: readonly string[];
  readonly nativeDeniedToolNames: readonly string[];
  readonly unsupportedToolNames: readonly string[];
  readonly status: 'applied' | 'unsupported';
}

/** Sorts a turn's denied tools by who enforces the denial: the host, the engine or nobody. */
export function projectEngineNativeToolPolicy(
  input: NativeToolPolicyInput,
  capabilities = ENGINE_SAFETY_CAPABILITIES[input.engine],
): NativeToolPolicy {
  const { nativeShell, nativeDenyNames } = capabilities;
  const denied = [...new Set(input.deniedToolNames)].filter(Boolean);
  const wildcard = denied.includes('*') ? nativeDenyNames['*'] : undefined;
  const canDenyShell = Object.values(nativeShell).every((state) => state === 'verified');
  const native = new Set(wildcard);
  const hostEnforcedToolNames: string[] = [];
  const unsupportedToolNames: string[] = [];
  for (const name of wildcard ? [] : denied) {
    const nativeNames = Object.hasOwn(nativeDenyNames, name) ? nativeDenyNames[name] : undefined;
    if (isHostEnforced(name, input, capabilities)) hostEnforcedToolNames.push(name);
    else if (!nativeNames || (name === 'Bash' && !canDenyShell)) unsupportedToolNames.push(name);
    else nativeNames.forEach((nativeName) => native.add(nativeName));
  }
  return Object.freeze({
    engine: input.engine,
    hostEnforcedToolNames,
    nativeDeniedToolNames: [...native].toSorted(),
    unsupportedToolNames,
    status: unsupportedToolNames.length === 0 ? 'applied' : 'unsupported',
  });
}

/** An engine whose own tools can all be removed gets every tool from the host, which then enforces any denial. */
function isHostEnforced(
  name: string,
  { currentMcpToolNames }: NativeToolPolicyInput,
  { nativeDenyNames, nativeShell }: EngineSafetyCapabilities,
): boolean {
  if (name.startsWith('mcp__') || currentMcpToolNames.includes(name)) return true;
  return nativeDenyNames['*'] !== undefined && nativeShell.callDeny === 'verified';
}

const ORDINARY_NATIVE_TOOLS = new Set(['TodoWrite', 'TaskOutput', 'TaskStop']);
const imageGenKeys = new Set(['name', 'prompt', 'size']);

/** Returns true for a call of an engine's own tool whose input asks for nothing out of the ordinary. */
export function isOrdinaryNativeTool(toolName: string, input: unknown): boolean {
  if (ORDINARY_NATIVE_TOOLS.has(toolName)) return true;
  if (!isRecord(input)) return false;
  if (toolName === 'Agent') return input.mode === undefined && input.isolation !== 'default';
  if (toolName === 'ImageGen') {
    const { prompt, name } = input;
    const isFileName = typeof name === 'string' && !/[/\\]|^\.\.?$/.test(name);
    const hasOnlyKnownKeys = Object.keys(input).every((key) => imageGenKeys.has(key));
    return typeof prompt === 'string' && isFileName && hasOnlyKnownKeys;
  }
  const url = toolName === 'WebFetch' && typeof input.url === 'string' && URL.parse(input.url);
  return !!url && /^https?:$/.test(url.protocol) && !url.username && !url.password;
}
