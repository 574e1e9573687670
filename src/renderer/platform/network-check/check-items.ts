import type {
  NetworkProbeResult,
  ProbedTarget,
  ProbeStep,
  ProbeStepName,
  ProbeTargetKind,
} from '#shared/network-probe.ts';

export type CheckStatus = 'checking' | 'success' | 'partial' | 'incomplete' | 'failed';

/** One step of the check of one server. */
export interface DiagnosticStepRecord extends Pick<
  ProbeStep,
  'name' | 'success' | 'durationMs' | 'category' | 'error' | 'required'
> {
  targetId: string;
  targetLabel: string;
  targetKind: ProbeTargetKind;
  targetDomain: string;
  responseStatus?: number;
  responseUrl?: string;
  /** True for a step that does not apply, such as that of the proxy where there is none. */
  isSkipped: boolean;
}

export interface TechnicalCheck {
  id: TechnicalCheckId;
  status: CheckStatus;
  /** The servers are reached without HTTP-DNS, which does not work here. */
  advisory?: 'httpdnsUnavailable';
  durationMs: number;
  steps: DiagnosticStepRecord[];
}

/** What the user learns about one kind of service. */
export interface DiagnosticItem {
  id: ProbeTargetKind;
  status: CheckStatus;
  durationMs: number;
  failedCheckId?: TechnicalCheckId;
  technicalChecks: TechnicalCheck[];
}

/** The order in which requests depend on the steps. */
const technicalChecks = [
  { id: 'proxy_tcp_connect', stepNames: ['proxy_tcp_connect'] },
  { id: 'proxy_e2e_fetch', stepNames: ['proxy_e2e_fetch'] },
  { id: 'system_dns', stepNames: ['system_dns', 'httpdns_resolve'] },
  { id: 'ping_endpoint', stepNames: ['ping_endpoint'] },
] as const satisfies { id: ProbeStepName; stepNames: readonly ProbeStepName[] }[];

export type TechnicalCheckId = (typeof technicalChecks)[number]['id'];

const categories: { id: ProbeTargetKind; targetKinds: readonly ProbeTargetKind[] }[] = (
  ['runtime', 'core-api', 'content-api', 'infer', 'im-gateway', 'download', 'custom'] as const
).map((id) => ({ id, targetKinds: [id] }));

/** Groups the result of a probe by what the services are for. */
export function buildNetworkDiagnosticItems({
  targets,
  plannedTargets,
}: Pick<NetworkProbeResult, 'targets'> &
  Partial<Pick<NetworkProbeResult, 'plannedTargets'>>): DiagnosticItem[] {
  return categories.flatMap(({ id, targetKinds }) => {
    const planned = plannedTargets?.filter(({ kind }) => targetKinds.includes(kind));
    if (planned?.length === 0) return [];
    const reached = targets.filter(({ kind }) => targetKinds.includes(kind));
    if (reached.length === 0) return [emptyItem(id)];
    const plannedIds = planned?.map((target) => target.id);
    const checks = technicalChecks.map((check) =>
      summarizeTechnicalCheck({ ...check, targets: reached, plannedIds }),
    );
    return [
      {
        id,
        status: statusOfChecks(checks),
        durationMs: sum(checks),
        failedCheckId: checks.find(({ status }) => status === 'failed')?.id,
        technicalChecks: checks,
      },
    ];
  });
}

/** Sums up what a check has shown for the servers of one category. */
export function summarizeTechnicalCheck({
  id,
  stepNames,
  targets,
  plannedIds,
}: {
  id: TechnicalCheckId;
  stepNames: readonly ProbeStepName[];
  targets: readonly ProbedTarget[];
  plannedIds?: readonly string[];
}): TechnicalCheck {
  const steps = targets.flatMap((target) =>
    target.steps
      .filter(({ name }) => stepNames.includes(name))
      .map((step) => toDiagnosticStepRecord(step, target)),
  );
  const requiredNames = stepNames.filter((name) => name !== 'httpdns_resolve');
  const isComplete = plannedIds?.every((plannedId) => {
    const target = targets.find((candidate) => candidate.id === plannedId);
    return requiredNames.every((name) => target?.steps.some((step) => step.name === name));
  });
  const shown = statusOfSteps(steps);
  const status = isComplete === false && shown !== 'failed' ? 'incomplete' : shown;
  const lacksHttpdns = targets.some((target) =>
    target.steps.some(
      ({ name, success, category }) =>
        name === 'httpdns_resolve' &&
        stepNames.includes(name) &&
        !success &&
        // Many products do without it.
        category !== 'client.httpdns.credentials_missing',
    ),
  );
  return {
    id,
    status,
    ...(status === 'success' && lacksHttpdns && { advisory: 'httpdnsUnavailable' }),
    durationMs: sum(steps),
    steps,
  };
}

export function toDiagnosticStepRecord(
  { name, success, durationMs, category, error, required, details }: ProbeStep,
  { id, label, kind, domain }: ProbedTarget,
): DiagnosticStepRecord {
  return {
    targetId: id,
    targetLabel: label,
    targetKind: kind,
    targetDomain: domain,
    name,
    // The server can be reached although a step fails on which requests do not depend.
    success: success || required === false,
    durationMs,
    category,
    error,
    required,
    responseStatus: details?.status,
    ...(typeof details?.url === 'string' && { responseUrl: details.url }),
    isSkipped: details?.skipped === true,
  };
}

/** The probe ran out of time before it came to the services of this category. */
function emptyItem(id: ProbeTargetKind): DiagnosticItem {
  return { id, status: 'incomplete', durationMs: 0, technicalChecks: [] };
}

/** Some servers of a category can answer while others do not. */
function statusOfSteps(steps: readonly DiagnosticStepRecord[]): CheckStatus {
  const failed = new Set(steps.filter(({ success }) => !success).map(({ targetId }) => targetId));
  const hasWorking = steps.some(({ targetId }) => !failed.has(targetId));
  if (failed.size > 0) return hasWorking ? 'partial' : 'failed';
  return hasWorking ? 'success' : 'incomplete';
}

/** The worst check decides, because a request needs all of them. */
function statusOfChecks(checks: readonly TechnicalCheck[]): CheckStatus {
  const order = ['failed', 'partial', 'incomplete', 'checking'] as const;
  return order.find((status) => checks.some((check) => check.status === status)) ?? 'success';
}

function sum(parts: readonly { durationMs: number }[]): number {
  return parts.reduce((total, { durationMs }) => total + durationMs, 0);
}
