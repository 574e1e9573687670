import { AsyncLocalStorage } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { isRecord } from '#shared/json.ts';
import { RESOURCE_USAGE_REPORT_EVENTS } from '#shared/tracking-events/resources.ts';
import { pluginInstallErrorOutcome } from './install-outcome.ts';
import { kitError } from './kit-errors.ts';

type Source = 'public_market' | 'enterprise_market';

export interface KitResource {
  origin: 'installed';
  /** For example "kit:market:" and the plugin's id in the market. */
  id?: string;
}

export interface KitReport {
  operation_kind: string;
  source: Source;
  result: 'success' | 'failure' | 'awaiting_confirmation' | 'cancelled';
  resource: KitResource;
  failureStage?: string;
  errorCode?: string;
}

interface Acquisition {
  active: boolean;
  nestedResourceId?: string;
  failure?: unknown;
  failureStage?: string;
}

const acquisitions = new AsyncLocalStorage<Acquisition>();

/** Runs one acquisition of a plugin and reports its result once, however many installations it nests. */
export async function observeKitAcquisition<Result>(
  kind: string,
  source: Source,
  resource: KitResource,
  run: () => Promise<Result>,
  captureReport = captureKitReport,
): Promise<Result> {
  const outer = acquisitions.getStore();
  const isNested = outer?.active === true;
  const report = isNested ? undefined : captureReport();
  if (!isNested && !report) return run();
  const own: Acquisition = { active: true };
  const send = (result: Omit<KitReport, 'operation_kind' | 'source' | 'resource'>): void =>
    report?.({
      operation_kind: kind,
      source,
      resource: { ...resource, id: resource.id ?? own.nestedResourceId },
      ...result,
    });
  try {
    const result = await acquisitions.run(own, run);
    const outcome = readOutcome(result);
    send({
      result: outcome,
      ...(outcome === 'failure' && { failureStage: own.failureStage }),
    });
    return result;
  } catch (error) {
    const { needsConfirmation, stage, code } = kitError(error);
    const isCancelled = pluginInstallErrorOutcome(error) === 'cancelled';
    const result = needsConfirmation ? 'awaiting_confirmation' : 'failure';
    send({
      result: isCancelled ? 'cancelled' : result,
      failureStage: own.failure === error ? own.failureStage : stage,
      errorCode: code,
    });
    throw error;
  } finally {
    if (isNested) {
      outer.nestedResourceId = resource.id ?? own.nestedResourceId;
      if (own.failure !== undefined) {
        outer.failure = own.failure;
        outer.failureStage = own.failureStage;
      }
    }
    own.active = false;
    own.failure = undefined;
  }
}

/** Notes in which stage the current acquisition has met the error. */
export function noteKitFailureStage(stage: string, error: unknown): void {
  const current = acquisitions.getStore();
  if (!current?.active) return;
  current.failure = error;
  current.failureStage = stage;
}

/** Returns a function that sends reports while the signed-in user stays the same, or undefined if there is none. */
export function captureKitReport(): ((report: KitReport) => void) | undefined {
  const accounts = getAuthManagerV2();
  const user = accounts.getUser();
  const { scope } = accounts.getLocalIdentityStatus();
  if (!user?.id || !scope) return undefined;
  const { id: userId, orgId } = user;
  return (report) => {
    try {
      assertLocalIdentityScope(scope);
      trackingService.track({ ...toEvent(report), user_id: userId, org_id: orgId ?? '' });
    } catch {
      // A report must never disturb the installation.
    }
  };
}

export function toEvent({
  operation_kind,
  source,
  result,
  resource,
  failureStage = 'unknown',
  errorCode = 'unknown',
}: KitReport) {
  return {
    event_type: RESOURCE_USAGE_REPORT_EVENTS.KIT_OPERATION_RESULT,
    schema_v: 1,
    operation_id: randomUUID(),
    operation_kind,
    source,
    result,
    resource_type: 'kit',
    resource_origin: resource.origin,
    ...(resource.id && { resource_id: resource.id }),
    occurred_at_ms: Date.now(),
    ...(result === 'failure' && {
      resource_failure_stage: failureStage,
      resource_error_code: errorCode,
    }),
  };
}

function readOutcome(result: unknown): KitReport['result'] {
  if (!isRecord(result)) return 'failure';
  if (result.success === true) return 'success';
  return result.conflict ? 'awaiting_confirmation' : 'failure';
}
