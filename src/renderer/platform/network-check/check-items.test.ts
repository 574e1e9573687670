import { expect, it } from 'vitest';
import type { ProbedTarget, ProbeStep } from '#shared/network-probe.ts';
import { buildNetworkDiagnosticItems } from './check-items.ts';

const step = (name: ProbeStep['name'], more: Partial<ProbeStep> = {}): ProbeStep => ({
  name,
  success: true,
  required: true,
  durationMs: 5,
  timedOut: false,
  ...more,
});
const names = ['proxy_tcp_connect', 'proxy_e2e_fetch', 'system_dns', 'ping_endpoint'] as const;

function target(id: string, ...changed: ProbeStep[]): ProbedTarget {
  const steps = names.map((name) => changed.find((one) => one.name === name) ?? step(name));
  const more = changed.filter(({ name }) => !steps.some((known) => known.name === name));
  return { id, label: id, kind: 'infer', domain: `${id}.test`, steps: [...steps, ...more] };
}

const planned = (...ids: string[]) => ids.map((id) => ({ id, kind: 'infer' as const }));
const noHttpdns = step('httpdns_resolve', { success: false, required: false });
const noAnswer = step('ping_endpoint', { success: false });

it.each([
  ['everything works', [target('a')], ['a'], 'success', undefined],
  ['HTTP-DNS alone does not work', [target('a', noHttpdns)], ['a'], 'success', undefined],
  ['nothing answers', [target('a', noAnswer)], ['a'], 'failed', 'ping_endpoint'],
  ['one of two answers', [target('a', noAnswer), target('b')], ['a', 'b'], 'partial', undefined],
  ['one was not reached in time', [target('a')], ['a', 'b'], 'incomplete', undefined],
  ['one failed and one is missing', [target('a', noAnswer)], ['a', 'b'], 'failed', 'ping_endpoint'],
  ['none was reached in time', [], ['a'], 'incomplete', undefined],
])('sums up a category in which %s', (_case, targets, ids, status, failedCheckId) => {
  const items = buildNetworkDiagnosticItems({ targets, plannedTargets: planned(...ids) });
  expect(items).toMatchObject([{ id: 'infer', status }]);
  expect(items[0]!.failedCheckId).toBe(failedCheckId);
});

it('says that HTTP-DNS is unavailable, and leaves out services that were not planned', () => {
  const [item] = buildNetworkDiagnosticItems({
    targets: [target('a', noHttpdns)],
    plannedTargets: planned('a'),
  });
  const advisories = item!.technicalChecks.map(({ id, advisory }) => [id, advisory]);
  expect(advisories).toContainEqual(['system_dns', 'httpdnsUnavailable']);
  expect(item!.durationMs).toBe(25);
  expect(buildNetworkDiagnosticItems({ targets: [] })).toHaveLength(7);
});
