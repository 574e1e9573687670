import { expect, onTestFinished, test } from 'vitest';
import { openTestDatabase } from '#test/database.ts';
import { installTestIdentity } from '#test/identity.ts';
import { Attention } from './attention.ts';

const addressOf = (conversationId: string) => ({
  spaceId: `space ${conversationId}`,
  conversationId,
});
const [a, b] = [addressOf('a'), addressOf('b')];

/** Opens what one identity has seen. `revisions` are those of the service, where a missing one cannot be read. */
function openAttention(revisions: Record<string, number>) {
  const attention = new Attention({
    run: (work) => work(),
    async readRevision({ conversationId }) {
      const revision = revisions[conversationId];
      if (revision === undefined) throw new Error('The service has failed');
      return revision;
    },
  });
  onTestFinished(() => attention.dispose());
  return attention;
}

test('what has happened without a connection is news, also if one of the spaces fails', async () => {
  openTestDatabase();
  installTestIdentity('alex');
  const revisions: Record<string, number> = { a: 1, b: 1 };
  const attention = openAttention(revisions);
  await attention.reconcile([a, b]);
  expect([attention.listUnread(), attention.isComplete]).toEqual([[], true]);
  attention.noteGap();
  expect(attention.isComplete).toBe(false);
  delete revisions.a;
  revisions.b = 2;
  await attention.reconcile([a, b]);
  expect([attention.listUnread(), attention.isComplete]).toEqual([[b], true]);
});

test('what the user has seen right before the end stays seen', async () => {
  openTestDatabase();
  installTestIdentity('alex');
  const first = openAttention({ a: 1 });
  await first.reconcile([a]);
  first.noteRead({ isFocused: true }, a, 2);
  first.dispose();
  const next = openAttention({ a: 2 });
  await next.reconcile([a]);
  expect(next.listUnread()).toEqual([]);
});
