import { randomUUID } from 'node:crypto';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { getConnectorTools } from '#main/lib/cli-connectors/market/start.ts';
import { type CliInvocation, onCliRunEnded } from '#main/lib/cli-connectors/road/transports.ts';
import { getChatRow, getSubChatById } from '#main/lib/data/chats/read-chats.ts';
import { workspaceMode } from '#main/lib/data/chats/sub-chat-sessions.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import {
  connectorUsageIdentity,
  kitUsageIdentity,
  skillUsageIdentity,
  toUsedConnector,
  toUsedSkill,
  type UsedSkill,
} from '#main/lib/mcp/connector-service/usage-identity.ts';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import {
  getActiveTrackingTransport,
  type TrackingEvent,
} from '#main/lib/observability/tracking-transport.ts';
import { getTrackingUserAttributes } from '#main/lib/observability/tracking-user.ts';
import { LazyService } from '#main/lib/system/lifecycle/lazy-service.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { createExtensionPoint } from '#shared/profile/extension-point.ts';
import { AgentToolCallTrackingService, type UsedResource } from './tool-call-tracking.ts';
import { classifyTool, readSkillName, type ToolCall, unwrapLazyMcpToolCall } from './tool-calls.ts';
import { AiTurnReporters, TrackingTurnReporter } from './turn-reporter.ts';
import { followTurnUsage } from './turn-usage.ts';

const track = (event: TrackingEvent): void => trackingService.track(event);

const tracking = new LazyService(() => new AgentToolCallTrackingService({ track }));

// The log alone is no receiver.
const isReported = (): boolean => getActiveTrackingTransport().id !== 'log';

/** Reports each turn to the usage statistics, while somebody has named an address for them. */
export function startTurnUsage(): Dispose {
  const log = createCategoryLogger('TurnUsage');
  const strategy = new TrackingTurnReporter();
  const choice = createExtensionPoint(
    {
      key: 'tracking.aiTurnReporter',
      configPath: 'tracking.policy.aiTurnReporter',
      strategies: { [strategy.id]: strategy },
      defaultId: strategy.id,
    },
    AppProfile,
  );
  const reporters = new AiTurnReporters({ choice, log });
  const stopTurns = followTurnUsage({
    extensions: getChatSessions().extensions,
    isReported,
    track,
    tracking: tracking.get,
    getReporter() {
      reporters.initAiTurnReporter({ track });
      return reporters.active!;
    },
    describeContext,
    describeKit,
    describeResource,
  });
  const stopSkills = getChatSessions().extensions.scopes.register(({ identityScope }) => {
    if (isReported()) {
      runWithChatIdentityScope(identityScope, readInstalledSkills).catch((error: unknown) => {
        log.warn('Failed to read the skills', { error: errorMessage(error) });
      });
    }
    return () => {};
  });
  const stopTools = onCliRunEnded(({ invocation }) => {
    if (isReported()) countCommandLineTool(invocation);
  });
  return () => disposeAll([stopTurns, stopSkills, stopTools]);
}

/** The skills by the name under which agents load them, as they were when the latest turn began. */
let installedSkills: ReadonlyMap<string, UsedSkill> = new Map();

async function readInstalledSkills(): Promise<void> {
  const skills = await getSkillService().list();
  installedSkills = new Map(skills.map((skill) => [skill.name, toUsedSkill(skill)]));
}

/** Counts a connector that runs as a command-line tool, which the turn shows only as a command of its shell. */
function countCommandLineTool({ command, call }: CliInvocation): void {
  const turn = getChatSessions().sessions.getRunningTurn(call.subChatId);
  if (!turn) return;
  const { hostTurnId: turnId, engineSessionId: sessionId = '', identityScope } = turn;
  const identity = tracking.get().readResourceIdentity(turnId, sessionId);
  if (!identity || identity.user_id !== getTrackingUserAttributes().user_id) return;
  const builtin = { name: command, source: 'builtin_connector' };
  const connector = getConnectorTools().describeUse(command) ?? builtin;
  const resource = { ...connectorUsageIdentity(connector, identityScope) };
  const callId = `cli:${randomUUID()}`;
  tracking.get().startConnectorResourceCall({ resource, turnId, sessionId, callId, identity });
}

function describeContext(turn: RunningTurn, params: TurnInputParams | undefined) {
  const { chatId, subChatId, hostTurnId: turnId, engineSessionId: sessionId, route } = turn;
  const { user_id: userId } = getTrackingUserAttributes();
  const namespace = getChatRow(chatId)?.sessionNamespace ?? '';
  return {
    sessionId,
    turnId,
    subChatId,
    workspaceModeId:
      (params?.workbenchTracking ?? params?.builtinWorkbenchTracking)?.workspaceModeId ??
      workspaceMode.read(getSubChatById(subChatId)),
    model: route?.modelId,
    harness: route?.harness,
    userId,
    orgId: getAuthManagerV2().getUser()?.orgId,
    sessionAppModeId: AppProfile.resolveModeByNamespace(namespace)?.id,
  };
}

/** Names the workbench on which a turn runs. */
function describeKit({ policy, identityScope }: RunningTurn): UsedResource | undefined {
  const { vadavorId: id } = policy.workbench ?? {};
  if (id === undefined) return undefined;
  const source = findWorkbench(id)?.source;
  const kit =
    source === 'discovered'
      ? { folderName: id, usageOrigin: 'created' }
      : { folderName: id, marketId: id, ...(source === 'builtin' && { usageOrigin: 'builtin' }) };
  return { ...kitUsageIdentity(kit, identityScope) };
}

function findWorkbench(id: string) {
  return getChatSessions().extensions.workbenchPackages.all[0]?.get(id);
}

/** Names the skill or connector that a call uses, as the statistics know it on every computer. */
function describeResource(
  call: ToolCall,
  turn: RunningTurn,
): { alias: string; resource: UsedResource; parent?: UsedResource } | undefined {
  const { identityKey, ...scope } = turn.identityScope;
  const actual = unwrapLazyMcpToolCall(call);
  const { family, key } = classifyTool(actual.name);
  if (family === 'skill') {
    const skill = readSkillName(actual.input);
    if (!skill) return undefined;
    const installed = installedSkills.get(skill) ?? { folderName: skill };
    const resource = skillUsageIdentity(installed, { identityKey });
    const [plugin = '', name] = skill.split(':');
    const parent = name && { ...kitUsageIdentity({ folderName: plugin }, { identityKey }) };
    return { alias: skill, resource: { ...resource }, ...(parent && { parent }) };
  }
  if (family !== 'connector') return undefined;
  const [server = ''] = key.split('__');
  const owner = getMcpRuntime().identityConnectorConfigOwner;
  const record = owner.byName({ identityKey, ...scope }, server);
  const connector = record ? toUsedConnector(record) : { name: server };
  const resource = connectorUsageIdentity(connector, { identityKey });
  const { vadavorId } = turn.policy.workbench ?? {};
  const isOfKit = vadavorId !== undefined && findWorkbench(vadavorId)?.mcpServerName === server;
  const parent = isOfKit ? describeKit(turn) : undefined;
  return { alias: key, resource: { ...resource }, ...(parent && { parent }) };
}
