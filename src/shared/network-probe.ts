import type { NETWORK_PROBE_TARGET_KINDS } from './profile/schema/services.ts';

export type ProbeTargetKind = (typeof NETWORK_PROBE_TARGET_KINDS)[number] | 'custom';

export interface ProbeTarget {
  id: string;
  label: string;
  kind: ProbeTargetKind;
  domain: string;
  url: string;
  healthCheckPath: string;
  supportsHttpdns: boolean;
  /** When false, any HTTP status shows that the target is reachable. */
  requireHttpSuccess: boolean;
}

export type ProbeStepName =
  | 'proxy_tcp_connect'
  | 'proxy_e2e_fetch'
  | 'system_dns'
  | 'httpdns_resolve'
  | 'ping_endpoint';

export type ProbeCategory =
  | 'client.dns.system_failed'
  | 'client.tcp.connect_failed'
  | 'client.request.timeout'
  | 'client.tls.failed'
  | 'client.unknown'
  | 'client.httpdns.credentials_missing'
  | 'client.httpdns.resolve_failed'
  | 'client.security_gateway.blocked'
  | 'server.http.4xx'
  | 'server.http.5xx';

export interface ProbeStep {
  name: ProbeStepName;
  success: boolean;
  /** When false, the target can be reached although this step fails. */
  required?: boolean;
  durationMs: number;
  timedOut: boolean;
  category?: ProbeCategory;
  error?: string;
  /** A skipped step is a success with `skipped` set. */
  details?: { skipped?: boolean; status?: number } & Record<string, unknown>;
}

export interface ProbedTarget extends Pick<ProbeTarget, 'id' | 'label' | 'kind' | 'domain'> {
  steps: ProbeStep[];
}

export interface NetworkProbeResult {
  reason: string;
  trigger?: string;
  startedAt: number;
  /** A planned target is missing here if the probe ran out of time before it. */
  targets: ProbedTarget[];
  plannedTargets: Pick<ProbeTarget, 'id' | 'kind'>[];
}
