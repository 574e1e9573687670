import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { onIdentityChanged } from '#main/auth/identity/follow-identity.ts';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import { findSubChatIdBySession } from '#main/lib/data/chats/sub-chat-sessions.ts';
import { getDeviceDataPath } from '#main/lib/data/paths/path-manager.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import { agentTraceService } from '#main/lib/observability/traces/agent-trace-service.ts';
import {
  type TraceEnvironment,
  traceVariableNames,
} from '#main/lib/observability/traces/trace-scope.ts';
import type { NativeTracePolicy } from '#main/lib/observability/traces/types.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { traceTurns } from './turn-traces.ts';

/** Traces turns while the device's environment names a collector, until disposed. */
export function startTurnTraces(): AsyncDispose {
  const accounts = getAuthManagerV2();
  const { extensions, inputLatency } = getChatSessions();
  const close = agentTraceService.connect({
    accounts,
    readEnvironment,
    getGatewayOrigin: () => getServiceEndpoints().getModelCatalogEndpoint().origin,
    getPolicy: () =>
      AppProfile.runtimeValueAt('agent.policy.nativeTrace') as NativeTracePolicy | undefined,
    fetch: (url, init) => getNetworkRuntime().getFetch()(url, init),
    getJournalDirectory: () => getDeviceDataPath('traces'),
    findConversation(sessionId) {
      const { scope } = accounts.getLocalIdentityStatus();
      return scope && runWithChatIdentityScope(scope, () => findSubChatIdBySession(sessionId));
    },
  });
  const stop = traceTurns({ extensions, inputLatency, service: agentTraceService });
  const unfollow = onIdentityChanged(accounts, () => agentTraceService.resume());
  return async () => {
    unfollow();
    stop();
    await close();
  };
}

function readEnvironment(): TraceEnvironment {
  const endpoints = getServiceEndpoints();
  try {
    const values = traceVariableNames.map((name) => [name, endpoints.readVariable(name)]);
    return { state: 'ready', values: Object.fromEntries(values) };
  } catch {
    return { state: 'unreadable' };
  }
}
