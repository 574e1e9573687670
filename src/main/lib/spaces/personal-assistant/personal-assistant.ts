import { AppProfile } from '#shared/profile/app-profile.ts';
import { PERSONAL_ASSISTANT_PATH } from '#shared/spaces/assistant.ts';
import type { AssistantRequest, ProfileLoadReport } from '#shared/spaces/assistant-requests.ts';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import type { SpaceResponse } from '#shared/spaces/route-request.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import type { SpaceApi, SpaceRequest } from '../api/space-api.ts';
import type { ProtocolLogger } from '../collaboration/diagnostics/protocol-logger.ts';

interface Deps {
  api: Pick<SpaceApi, 'requestSpaceApi' | 'assertSpaceScope'>;
  profile?: Pick<typeof AppProfile, 'policy'>;
  log: Pick<ProtocolLogger, 'record'>;
}

/** Calls the service that keeps the user's personal assistant. */
export class PersonalAssistant {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Throws unless the scope's account is signed in and this edition of the product has assistants. */
  readonly assertPersonalAssistantAvailable = (scope: SpaceScope): void => {
    const { api, profile = AppProfile } = this.#deps;
    api.assertSpaceScope(scope);
    if (!profile.policy.flag('personalAssistant.enabled'))
      throw new SpaceApiError(403, 'personal_assistant_unavailable');
  };

  /** Returns the service's answer, also if it has refused the request. */
  request(request: AssistantRequest, signal?: AbortSignal): Promise<SpaceResponse> {
    const { scope } = request;
    const assertCurrent = (): void => this.assertPersonalAssistantAvailable(scope);
    assertCurrent();
    const message = { ...toMessage(request), signal, assertCurrent };
    return this.#deps.api.requestSpaceApi(scope, message);
  }

  /** Records how long the page has waited for the assistant, and whether it came. */
  recordPersonalAssistantProfileLoad(scope: SpaceScope, report: ProfileLoadReport): void {
    this.assertPersonalAssistantAvailable(scope);
    const { loadId, attempt, durationMs, status, reason, result } = report;
    const isCompleted = result === 'succeeded' || result === 'recovered';
    this.#deps.log.record('operation.result', {
      rpcOperation: 'get-personal-assistant',
      operationId: loadId,
      attempt,
      durationMs,
      upstreamStatus: status,
      reason,
      outcome: isCompleted ? 'completed' : 'failed',
      profileLoadResult: result,
    });
  }
}

function toMessage(request: AssistantRequest): SpaceRequest {
  if (request.operation === 'profile') return { method: 'GET', path: PERSONAL_ASSISTANT_PATH };
  if (request.operation === 'tasks') {
    const query = request.cursor ? `?${new URLSearchParams({ cursor: request.cursor })}` : '';
    return { method: 'GET', path: `${PERSONAL_ASSISTANT_PATH}/tasks${query}` };
  }
  const { input, idempotencyKey } = request;
  const body = { name: input.name, user_title: input.userTitle };
  return { method: 'POST', path: PERSONAL_ASSISTANT_PATH, body, idempotencyKey };
}
