import * as z from 'zod';
import { parseJson } from '#shared/json.ts';
import type { SpaceMessage } from '#shared/spaces/conversation.ts';
import { createContextNote } from './agent-prompts.ts';
import type { ConversationStore } from './conversation-store.ts';

/** The last line of an answer that failed because the model refuses the request, however often it is sent. */
const refusalSchema = z.object({
  event: z.object({
    error: z.object({
      data: z.object({
        nuvikwork: z.object({
          failure: z.object({
            kind: z.enum([
              'invalid-request',
              'context-window-exceeded',
              'content-policy',
              'unsupported-media',
            ]),
          }),
        }),
      }),
    }),
  }),
});

const maxRefusals = 2;
const maxContextLength = 20_000;
/** The context comes from so many of the latest answers. */
const maxAnswers = 30;

/**
 * Returns what the assistant has to know if its next turn must begin a new conversation. This is so after two refusals in a
 * row: what the model refuses is part of the conversation, and would make every later turn fail. Returns undefined otherwise.
 */
export function findLostContext(store: ConversationStore, spaceId: string): string | undefined {
  const answerIds = store.listAnswers(spaceId, maxAnswers);
  const refusals = countRefusals(store, spaceId, answerIds);
  if (refusals < maxRefusals) return undefined;
  const accepted = answerIds.toReversed().flatMap((id) => {
    const answer = store.find(spaceId, id);
    if (answer?.outcome !== 'completed') return [];
    return [...store.listFor(spaceId, id).map(({ message }) => message), answer];
  });
  // The context itself may be refused, so it becomes shorter with each further refusal.
  return createContextNote(accepted, maxContextLength / 4 ** (refusals - maxRefusals));
}

/** Counts the refusals since the last answer that did not fail. Other failures say nothing about the conversation. */
function countRefusals(
  store: ConversationStore,
  spaceId: string,
  answerIds: readonly string[],
): number {
  let count = 0;
  for (const id of answerIds) {
    const answer = store.find(spaceId, id);
    if (answer?.outcome === 'completed' || answer?.outcome === 'stopped') break;
    if (answer && isRefusal(answer)) count += 1;
  }
  return count;
}

function isRefusal({ structuredContent = '' }: SpaceMessage): boolean {
  const lines = Buffer.from(structuredContent, 'base64').toString().split('\n');
  return refusalSchema.safeParse(parseJson(lines.at(-1)!)).success;
}
