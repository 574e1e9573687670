import { expect, it } from 'vitest';
import { runWithTestIdentity } from '#test/identity.ts';
import { ArtifactMetrics } from './artifact-metrics.ts';

it('counts each artifact once a message, for desktop turns of an unchanged account', () => {
  const gate = { enabled: true, userId: 'user', orgId: '', revision: 1 };
  const transport = { id: 'tallyo' };
  const sent: object[] = [];
  const metrics = new ArtifactMetrics({
    getGate: () => gate,
    getAccount: () => ({ identityVersion: 1, authContextGeneration: 1 }),
    getTransport: () => transport,
    send: async (event) => sent.push(event),
  });
  runWithTestIdentity(() => {
    metrics.beginLocalArtifactMetricsTurn('chat', 'scheduled', 'cron');
    expect(metrics.findLocalArtifactMetricsTurn('scheduled')).toBeUndefined();
    metrics.beginLocalArtifactMetricsTurn('chat', 'own', 'desktop');
    const turn = metrics.findLocalArtifactMetricsTurn('own');
    for (const messageId of ['one', 'one', 'two'])
      metrics.observeCommittedLocalArtifact(turn, { path: '/a/Report.HTM' }, messageId);
    for (const artifactId of ['a', 'b'])
      metrics.observeOnlineArtifactCard(turn, 'tamblo_table', 'https://a.test', {
        messageId: 'one',
        resourceId: 'table',
        artifactId,
      });
    gate.orgId = 'other';
    metrics.observeCommittedLocalArtifact(turn, { path: '/a/late.md' }, 'two');
  });
  const page = { resource_location: 'local', artifact_type: 'web', file_ext: 'htm' };
  expect(sent).toMatchObject([
    page,
    page,
    { resource_location: 'online', artifact_type: 'spreadsheet' },
  ]);
});
