import { Card } from '#renderer/platform/design/card.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import {
  findFailedStep,
  type NetworkProbeResult,
  type ProbedTarget,
  type ProbeStep,
} from '#shared/network-probe.ts';

export function ProbeReport({ targets, plannedTargets }: NetworkProbeResult) {
  return (
    <div className="space-y-3">
      {targets.length < plannedTargets.length && (
        <Notice tone="warning">{t('networkDiagnostics.status.incomplete')}</Notice>
      )}
      {targets.map((target) => (
        <TargetReport key={target.id} target={target} />
      ))}
    </div>
  );
}

function TargetReport({ target }: { target: ProbedTarget }) {
  const failed = findFailedStep(target);
  const name = t(`networkDiagnostics.kind.${target.kind}`);
  // Steps that requests do not depend on would only distract, and those after a failure fail because of it.
  const relevant = target.steps.filter(({ required, details }) => required && !details?.skipped);
  const steps = failed ? relevant.slice(0, relevant.indexOf(failed) + 1) : relevant;
  return (
    <section aria-label={name}>
      <Card className="space-y-2 px-4 py-3">
        <h3 className="font-medium">
          {name} <span className="selectable font-normal text-muted">{target.label}</span>
        </h3>
        <ul className="space-y-1">
          {steps.map((step) => (
            <li key={step.name} className="flex justify-between gap-4">
              {t(`networkDiagnostics.step.${step.name}`)}
              <Status tone={step.success ? 'ok' : 'error'}>
                {step.success
                  ? t('networkDiagnostics.statusReachable', { ms: step.durationMs })
                  : t('networkDiagnostics.status.failed')}
              </Status>
            </li>
          ))}
        </ul>
        {failed && <Notice tone="warning">{advise(failed)}</Notice>}
        {failed?.error && (
          <p className="selectable text-small wrap-anywhere text-muted">{failed.error}</p>
        )}
      </Card>
    </section>
  );
}

function advise({ name, category }: ProbeStep): string {
  if (category === 'client.security_gateway.blocked') return t('networkDiagnostics.advice.blocked');
  if (category === 'client.tls.failed') return t('networkDiagnostics.advice.certificate');
  if (category?.startsWith('server.')) return t('networkDiagnostics.advice.server');
  if (name === 'proxy_tcp_connect') return t('networkDiagnostics.advice.proxyDown');
  if (name === 'proxy_e2e_fetch') return t('networkDiagnostics.advice.proxyRefuses');
  return t(`networkDiagnostics.advice.${name === 'ping_endpoint' ? 'noAnswer' : 'name'}`);
}
