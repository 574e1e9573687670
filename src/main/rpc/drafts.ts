import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { KeptTexts } from '#main/lib/data/drafts/kept-texts.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { findReleasedQueues, keptTextsSchema } from '#shared/chats/kept-texts.ts';
import { identityProcedure, router } from './trpc.ts';

let keptTexts: KeptTexts | undefined;

function getKeptTexts(): KeptTexts {
  const log = createCategoryLogger('KeptTexts');
  keptTexts ??= new KeptTexts({ secrets: getShell().secrets, log });
  return keptTexts;
}

/** Keeps what the user has typed in a page. */
export const draftProcedures = router({
  /** Yields all texts, and then those that another page changes. */
  followTexts: identityProcedure.subscription(async function* ({ ctx, signal }) {
    const texts = getKeptTexts();
    const changes = eventStream(texts.onChanged, signal);
    yield texts.list();
    for await (const { identityKey, writerId, ...change } of changes) {
      const isOwn = writerId !== undefined && writerId === ctx.caller?.documentId;
      if (identityKey === ctx.scope.identityKey && !isOwn) yield [...change.texts];
    }
  }),
  saveTexts: identityProcedure.input(keptTextsSchema).mutation(async ({ ctx, input }) => {
    getKeptTexts().save(input, ctx.caller?.documentId);
    await Promise.all(
      findReleasedQueues(input).map((id) => getChatSessions().queue.continueAfterEdit(id)),
    );
  }),
});
