import { CircleCheck, CircleX, TriangleAlert } from 'lucide-react';
import { Card } from '../design/card.tsx';
import { classNames } from '../design/class-names.ts';
import { Notice } from '../design/notice.tsx';
import { Spinner } from '../design/spinner.tsx';
import { t } from '../locale/t.ts';
import type {
  CheckStatus,
  DiagnosticItem,
  DiagnosticStepRecord,
  TechnicalCheck,
} from './check-items.ts';

const icons = { success: CircleCheck, partial: TriangleAlert, incomplete: TriangleAlert };

export function DiagnosticStatusIcon({ status }: { status: CheckStatus }) {
  if (status === 'checking') return <Spinner size={14} />;
  const Icon = status === 'failed' ? CircleX : icons[status];
  return <Icon size={14} aria-hidden className={classNames('shrink-0', summaryStyle(status))} />;
}

export function diagnosticStatusText(status: CheckStatus, durationMs = 0): string {
  if (status === 'success') return t('networkDiagnostics.statusReachable', { ms: durationMs });
  if (status === 'checking') return t('networkDiagnostics.statusChecking');
  return t(`networkDiagnostics.status.${status}`);
}

/** Shows what was checked for one kind of service, up to the first failure, which causes those after it. */
export function TechnicalChecksPanel({ item }: { item: DiagnosticItem }) {
  const { id, status, failedCheckId, technicalChecks } = item;
  const name = t(`networkDiagnostics.kind.${id}`);
  const applicable = technicalChecks.filter(({ steps }) => !steps.every((step) => step.isSkipped));
  const failedAt = applicable.findIndex((check) => check.id === failedCheckId);
  const shown = failedAt === -1 ? applicable : applicable.slice(0, failedAt + 1);
  const failures = (shown.at(failedAt)?.steps ?? []).filter(({ success }) => !success);
  const servers = new Set(technicalChecks.flatMap(({ steps }) => steps.map(nameServer)));
  return (
    <section aria-label={name}>
      <Card className="space-y-2 px-4 py-3">
        <h3 className="font-medium">
          {name}{' '}
          <span className="selectable font-normal text-muted">
            {Array.from(servers).join(', ')}
          </span>
        </h3>
        {shown.length === 0 && <CheckResult status={status} />}
        <ul className="space-y-1">
          {shown.map((check) => (
            <CheckRow key={check.id} check={check} />
          ))}
        </ul>
        {failures[0] && <Notice tone="warning">{advise(failures[0])}</Notice>}
        {failures[0]?.error && (
          <p className="selectable text-small wrap-anywhere text-muted">{failures[0].error}</p>
        )}
      </Card>
    </section>
  );
}

function CheckRow({ check }: { check: TechnicalCheck }) {
  const { id, status, durationMs, advisory } = check;
  return (
    <li className="flex justify-between gap-4">
      <span>
        {t(`networkDiagnostics.step.${id}`)}
        {advisory && (
          <span className="block text-small text-muted">
            {t(`networkDiagnostics.advisory.${advisory}`)}
          </span>
        )}
      </span>
      <CheckResult status={status} durationMs={durationMs} />
    </li>
  );
}

function CheckResult({ status, durationMs }: { status: CheckStatus; durationMs?: number }) {
  return (
    <span className="flex items-center gap-1.5 text-small text-muted">
      <DiagnosticStatusIcon status={status} />
      {diagnosticStatusText(status, durationMs)}
    </span>
  );
}

function nameServer({ targetLabel }: DiagnosticStepRecord): string {
  return targetLabel;
}

function summaryStyle(status: CheckStatus): string {
  if (status === 'success') return 'text-success';
  return status === 'failed' ? 'text-danger' : 'text-warning';
}

function advise({ name, category }: DiagnosticStepRecord): string {
  if (category === 'client.security_gateway.blocked') return t('networkDiagnostics.advice.blocked');
  if (category === 'client.tls.failed') return t('networkDiagnostics.advice.certificate');
  if (category?.startsWith('server.')) return t('networkDiagnostics.advice.server');
  if (name === 'proxy_tcp_connect') return t('networkDiagnostics.advice.proxyDown');
  if (name === 'proxy_e2e_fetch') return t('networkDiagnostics.advice.proxyRefuses');
  return t(`networkDiagnostics.advice.${name === 'ping_endpoint' ? 'noAnswer' : 'name'}`);
}
