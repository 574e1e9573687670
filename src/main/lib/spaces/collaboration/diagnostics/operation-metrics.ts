import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { getServiceEndpoints } from '#main/lib/config/endpoints/service-endpoints.ts';
import {
  type CollaborationMetrics,
  createCollaborationBrontelMetrics,
  type MetricsGuard,
} from '#main/lib/observability/collaboration/collaboration-metrics.ts';
import { findMetricsCollector } from '#main/lib/observability/collaboration/metrics-collector.ts';
import { isRecord } from '#shared/json.ts';
import type { BrowserLoginDeployment, DeploymentServices } from '#shared/profile/deployments.ts';
import type { SpaceResponse } from '#shared/spaces/route-request.ts';
import { getSpaceDevSession } from '../../api/dev-session.ts';

type Outcome = 'success' | 'failure' | 'unconfirmed';
export type OperationRecorder = (outcome: Outcome, durationMs: number) => void;

const outcomes: readonly Outcome[] = ['success', 'failure', 'unconfirmed'];
const loadBoundaries = [0.05, 0.1, 0.25, 0.5, 1, 2, 5, 10, 30];
const operations = {
  space_list_load: {
    description: 'Time of one attempt to load the list of spaces',
    boundaries: loadBoundaries,
  },
  space_list_load_final: {
    description: 'Time until the list of spaces is loaded, with all attempts',
    boundaries: loadBoundaries,
  },
  conversation_load: {
    description: 'Time to load the newest messages of a conversation',
    boundaries: loadBoundaries,
  },
  message_send: {
    description: 'Time until the service has a message',
    boundaries: [0.1, 0.25, 0.5, 1, 2, 5, 10, 30, 60],
  },
} as const;
export type MeasuredOperation = keyof typeof operations;

let metrics: CollaborationMetrics | undefined;
let histograms: ReturnType<typeof createOperationHistograms> | undefined;

/** Returns the metrics client that the whole process shares. */
export function getCollaborationMetrics(): CollaborationMetrics {
  return (metrics ??= createCollaborationBrontelMetrics());
}

/** Sends the last figures before the application quits. */
export async function flushCollaborationMetrics(): Promise<void> {
  await metrics?.flush().catch(() => {});
}

export function createOperationHistograms(client = getCollaborationMetrics()) {
  const create = (name: MeasuredOperation, outcome: Outcome) =>
    client.createHistogram(`nuvikwork_collaboration_${name}_duration_seconds`, {
      ...operations[name],
      boundaries: [...operations[name].boundaries],
      attributes: { outcome },
    });
  const names = Object.keys(operations) as MeasuredOperation[];
  return Object.fromEntries(
    names.map((name) => [
      name,
      Object.fromEntries(outcomes.map((outcome) => [outcome, create(name, outcome)])),
    ]),
  ) as Record<MeasuredOperation, Record<Outcome, ReturnType<typeof create>>>;
}

interface Deployment {
  services: Pick<DeploymentServices, 'apiBaseUrl' | 'brontelMetrics'> | undefined;
  login: BrowserLoginDeployment | undefined;
}

/** Returns a guard that holds for the signed-in identity, or undefined if its figures belong to another deployment. */
export function captureCollaborationBrontelGuard(
  account: Pick<AuthManager, 'getAuthRuntimeContextSnapshot' | 'captureAuthOperationIdentity'>,
  { services, login }: Deployment,
): MetricsGuard | undefined {
  const context = account.getAuthRuntimeContextSnapshot();
  if (context?.authRealm !== 'standard') return undefined;
  const { sessionOrigin } = context;
  const apiBaseUrl = services?.apiBaseUrl;
  const isBusinessSession =
    apiBaseUrl === undefined &&
    login?.strategy === 'native-oauth-iam-business' &&
    login.businessApiOrigin === sessionOrigin;
  if (sessionOrigin !== apiBaseUrl && !isBusinessSession) return undefined;
  return account.captureAuthOperationIdentity() ?? undefined;
}

export function readMetricsDeployment(): Deployment {
  const endpoints = getServiceEndpoints();
  return {
    services: endpoints.getDeploymentServices(),
    login: endpoints.getBrowserLoginDeployment(),
  };
}

/** Returns a recorder for an operation that begins now, or undefined if nobody wants its figures. */
export function captureOperationRecorder(
  operation: MeasuredOperation,
): OperationRecorder | undefined {
  try {
    if (!findMetricsCollector() || getSpaceDevSession()) return undefined;
    const deployment = readMetricsDeployment();
    if (!deployment.services?.brontelMetrics) return undefined;
    const guard = captureCollaborationBrontelGuard(getAuthManagerV2(), deployment);
    if (!guard?.()) return undefined;
    histograms ??= createOperationHistograms();
    const byOutcome = histograms[operation];
    return (outcome, durationMs) => {
      try {
        byOutcome[outcome](Math.max(0, durationMs) / 1000, guard);
      } catch {
        // The operation itself has gone well.
      }
    };
  } catch {
    return undefined;
  }
}

/** Returns how an operation counts that has failed with the error. */
export function outcomeForError(error: unknown): 'unconfirmed' | 'failure' {
  const { code, details: own, cause } = isRecord(error) ? error : {};
  const details = own ?? (isRecord(cause) ? cause.trpcDetails : undefined);
  const known = isRecord(details) ? details : {};
  const isUncertain =
    code === 'RESULT_UNKNOWN' ||
    known.code === 'RESULT_UNKNOWN' ||
    [true, 'true'].includes(known.executionUncertain as string);
  return isUncertain ? 'unconfirmed' : 'failure';
}

/** Runs an operation and records how long it has taken. */
export async function measureOperation<Result>(
  operation: MeasuredOperation,
  run: () => Promise<Result>,
): Promise<Result> {
  const record = captureOperationRecorder(operation);
  const startedAt = performance.now();
  try {
    const result = await run();
    record?.('success', performance.now() - startedAt);
    return result;
  } catch (error) {
    record?.(outcomeForError(error), performance.now() - startedAt);
    throw error;
  }
}

/** When the first attempt began since the list of spaces was last loaded. */
let listRequestedAt: number | undefined;

/** Measures a request for the list of spaces. After a transient failure the page tries again, and waits all the while. */
export async function measureSpaceListLoad(
  request: () => Promise<SpaceResponse>,
): Promise<SpaceResponse> {
  const record = captureOperationRecorder('space_list_load');
  const recordFinal = captureOperationRecorder('space_list_load_final');
  const startedAt = performance.now();
  listRequestedAt ??= startedAt;
  let outcome: Outcome = 'failure';
  let isFinal = false;
  try {
    const answer = await request();
    if (answer.ok) outcome = 'success';
    isFinal = answer.status < 500;
    return answer;
  } finally {
    const now = performance.now();
    record?.(outcome, now - startedAt);
    if (isFinal) {
      recordFinal?.(outcome, now - listRequestedAt);
      listRequestedAt = undefined;
    }
  }
}
