import type { ExecutionEnvironment } from '#main/lib/agent-engines/admission/compatibility.ts';
import { workspaceMode } from '#main/lib/data/chats/sub-chat-sessions.ts';
import { getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';

/** Returns where the agent's commands run, as the engines name it. */
export function executionEnvironmentOf({ executionEnvironment }: TurnPolicy): ExecutionEnvironment {
  return executionEnvironment === 'sandbox' ? 'vzx' : executionEnvironment;
}

const builtinWorkbenchModeIds = new Set(['design', 'slides', 'writing']);

export function isBuiltinWorkbenchMode(workspaceModeId: string | undefined): boolean {
  return workspaceModeId !== undefined && builtinWorkbenchModeIds.has(workspaceModeId);
}

export interface WorkbenchPackage {
  enabled: boolean;
  source: string;
  mcpServerName?: string;
  manifest: {
    id: string;
    version: string;
    defaultWorkspaceModeIds?: readonly string[];
    executionConstraints?: { forceNoVm?: boolean; exposeGlobalMcpTools?: boolean };
  };
}

interface WorkbenchBinding {
  persistedActiveVadavor?: WorkbenchPackage;
  workspaceModeId?: string;
  activeVadavorId?: string;
}

/** The installed workbench packages, as far as a turn needs them. */
export interface WorkbenchPackages {
  /** Finds the packages. The other functions know them afterwards. */
  init(): Promise<void>;
  get(id: string): WorkbenchPackage | undefined;
  resolveBinding(request: {
    persistedId: string | undefined;
    workspaceModeId: string | undefined;
    exclusive: boolean;
  }): WorkbenchBinding;
}

interface EnvironmentRequest {
  chatId: string;
  subChatId: string;
  persistedVadavorId?: string;
  hasExclusiveAgentBinding: boolean;
  chatTypeOverride?: string;
  hostOnly?: boolean;
}

interface ExecutionPolicyEnvironment extends WorkbenchBinding {
  chatType: string;
  /** The package that the user's own folders supplied, which the tasks that this one starts inherit. */
  discoveredVadavorIdForSubTask: string | null;
  constraints: WorkbenchPackage['manifest']['executionConstraints'];
  exposeGlobalMcpTools: boolean;
  skipVm: boolean;
}

/** Reads the kind of chat that a turn runs in, and what its workbench package demands. */
export function resolveExecutionPolicyEnvironment(
  request: EnvironmentRequest,
  packages: WorkbenchPackages | undefined,
): ExecutionPolicyEnvironment {
  const { hasExclusiveAgentBinding: exclusive, chatTypeOverride, hostOnly = false } = request;
  const subChat = getSubChatById(request.subChatId);
  const chatType = chatTypeOverride ?? subChat?.chat.chatType ?? 'task';
  const workspaceModeId = workspaceMode.read(subChat);
  const persistedId = exclusive ? undefined : request.persistedVadavorId;
  const binding: WorkbenchBinding = packages?.resolveBinding({
    persistedId,
    workspaceModeId,
    exclusive,
  }) ?? { workspaceModeId };
  const active = binding.activeVadavorId ? packages?.get(binding.activeVadavorId) : undefined;
  const constraints = active?.manifest.executionConstraints;
  const isDiscovered = binding.persistedActiveVadavor?.source === 'discovered';
  return {
    ...binding,
    chatType,
    discoveredVadavorIdForSubTask: isDiscovered ? (persistedId ?? null) : null,
    constraints,
    exposeGlobalMcpTools: constraints?.exposeGlobalMcpTools === true,
    skipVm: constraints?.forceNoVm === true || hostOnly || chatType === 'coding',
  };
}
