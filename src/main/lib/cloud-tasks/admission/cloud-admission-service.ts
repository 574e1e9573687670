import * as z from 'zod';
import { isTorvaneOrganization } from '#main/auth/staff-organization.ts';
import { jsonDigest } from '#main/lib/system/json-digest.ts';
import { linkedAbort } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { type CloudScope, sameCloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { CloudCapabilities } from '#shared/cloud-tasks/task-list.ts';
import { isPublicHttpsUrl } from '#shared/profile/urls.ts';
import type { CloudScopeSnapshot } from '../connection/cloud-context.ts';
import { CloudTaskError } from '../connection/cloud-task-error.ts';
import { requestCloudTaskHttp } from '../connection/cloud-task-http.ts';
import { toCloudTaskError } from '../provider/provider-error.ts';
import type { AdmissionSuccess } from './admission-success-repository.ts';

type Admission = CloudCapabilities['admission'];

/** What an admission depends on. */
export interface AdmissionContext extends CloudScopeSnapshot {
  userId: string | null;
  orgId: string | null;
  environment: string;
  /** Who admits. Without one, nobody that has to be admitted can be. */
  endpoint: string | undefined;
}

interface Deps {
  context: () => AdmissionContext;
  successes: {
    read(): Promise<AdmissionSuccess | undefined>;
    write(record: AdmissionSuccess | undefined): Promise<void>;
  };
  /** Returns a single sign-on ticket of the user's organisation. */
  requestTicket: (options: {
    orgId: string;
    signal: AbortSignal;
    assertCurrent: () => void;
  }) => Promise<string>;
  fetch?: typeof globalThis.fetch;
}

const answerSchema = z.looseObject({ passed: z.boolean() });

/** Asks an organisation whether it admits its members to background tasks, and remembers that it did. */
export class CloudAdmissionService {
  readonly #deps: Deps;
  readonly #pending = new Map<string, AbortController>();
  readonly #changed = new Emitter();
  #contextKey: string;
  /** Reports that `describe` returns something else. */
  readonly onChange = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#contextKey = keyOf(deps.context());
  }

  async describe(): Promise<Admission> {
    const context = this.#deps.context();
    const { userId, orgId } = context;
    const contextKey = keyOf(context);
    const isAdmitted = async () => (await this.#deps.successes.read())?.contextKey === contextKey;
    return { userId, orgId, contextKey, passed: !needsAdmission(context) || (await isAdmitted()) };
  }

  /** Asks again, unless the user does not have to be admitted. A later call of the same window replaces this one. */
  async check(owner: string, scope: CloudScope): Promise<Admission> {
    const context = this.#deps.context();
    if (!context.ready || !sameCloudScope(scope, context.scope))
      throw new CloudTaskError('STALE_CONTEXT');
    const { orgId, endpoint } = context;
    if (!needsAdmission(context) || orgId === null) return this.describe();
    if (!isPublicHttpsUrl(endpoint)) throw new CloudTaskError('CAPABILITY_UNAVAILABLE');

    this.cancel(owner);
    const controller = new AbortController();
    this.#pending.set(owner, controller);
    const { signal } = linkedAbort(controller.signal);
    const contextKey = keyOf(context);
    const assertCurrent = (): void => {
      if (signal.aborted || keyOf(this.#deps.context()) !== contextKey)
        throw new CloudTaskError('STALE_CONTEXT');
    };
    try {
      const ticket = await this.#deps.requestTicket({ orgId, signal, assertCurrent });
      assertCurrent();
      const { data } = await requestCloudTaskHttp(
        'CloudTaskAdmission',
        'check',
        {
          baseUrl: endpoint!,
          path: '',
          method: 'POST',
          headers: { Authorization: `Bearer ${ticket}` },
          signal,
        },
        { fetch: this.#deps.fetch },
      );
      assertCurrent();
      const { data: answer } = answerSchema.safeParse(data);
      if (!answer) throw new CloudTaskError('PROTOCOL_UNSUPPORTED');
      const admittedAt = new Date().toISOString();
      await this.#deps.successes.write(answer.passed ? { contextKey, admittedAt } : undefined);
      this.#changed.emit();
      return await this.describe();
    } catch (error) {
      assertCurrent();
      throw toCloudTaskError(error);
    } finally {
      if (this.#pending.get(owner) === controller) this.#pending.delete(owner);
    }
  }

  /** Ends the pending request of a window. */
  cancel(owner: string): void {
    this.#pending.get(owner)?.abort(new CloudTaskError('STALE_CONTEXT'));
    this.#pending.delete(owner);
  }

  /** Call this when the identity or the profile has changed. */
  synchronize(): void {
    const contextKey = keyOf(this.#deps.context());
    if (contextKey === this.#contextKey) return;
    this.#contextKey = contextKey;
    for (const owner of this.#pending.keys()) this.cancel(owner);
    this.#changed.emit();
  }
}

/** Only the vendor's own staff have to be admitted. */
function needsAdmission({ orgId }: AdmissionContext): boolean {
  return isTorvaneOrganization(orgId);
}

function keyOf({ userId, orgId, environment, endpoint }: AdmissionContext): string {
  return jsonDigest([userId, orgId, environment, endpoint ?? null]);
}
