import { isDeepStrictEqual } from 'node:util';
import * as z from 'zod';
import { getMcpRuntime } from '#main/lib/mcp/mcp-runtime.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import type { FormKey } from './form-store.ts';
import { a2uiUpstream, prepareForm, requireFormCall } from './forms.ts';

const readForm = ({ subChatId, toolCallId }: FormKey) =>
  a2uiUpstream.getPresentationJournal(subChatId, toolCallId);

const id = z.string().min(1).max(1024);
const keySchema = z.object({ subChatId: id, toolCallId: id });
const record = z.record(z.string(), z.unknown());

/** The forms with which applications answer tool calls. */
export default router({
  /** Returns null if the tool call has no form that may be shown here. */
  read: identityProcedure.input(keySchema).query(async ({ input }) => {
    const known = await readForm(input);
    return known ?? ((await prepareForm(input)) && readForm(input));
  }),

  /** Yields whether the user can work with the form, and again when that changes. */
  interaction: identityProcedure.input(keySchema).subscription(async function* ({ input, signal }) {
    const read = async () => (await readForm(input))?.interaction ?? { enabled: false };
    const changes = eventStream(getMcpRuntime().service.onChanged, signal);
    let interaction = await read();
    yield interaction;
    for await (const _change of changes) {
      const next = await read();
      if (isDeepStrictEqual(next, interaction)) continue;
      interaction = next;
      yield interaction;
    }
  }),

  /** Returns the new revision of the drafts. */
  saveDraft: identityProcedure
    .input(
      keySchema.extend({
        expectedRevision: z.int().min(0),
        patches: z.array(z.object({ surfaceId: id, path: z.string(), value: z.unknown() })),
      }),
    )
    .mutation(({ input: { subChatId, toolCallId, ...change } }) =>
      a2uiUpstream.saveDraft({ ...requireFormCall({ subChatId, toolCallId }), ...change }),
    ),

  /** Has the application carry out what the pressed button says. */
  callAction: identityProcedure
    .input(
      keySchema.extend({
        action: z.object({
          requestId: id,
          surfaceId: id,
          sourceComponentId: id,
          name: id,
          context: record,
          dataModel: record.optional(),
        }),
      }),
    )
    .mutation(({ input: { subChatId, toolCallId, action } }) =>
      a2uiUpstream.callAction({ ...requireFormCall({ subChatId, toolCallId }), action }),
    ),

  /** Asks again for an action whose answer the page has missed. */
  getActionOperation: identityProcedure
    .input(keySchema.extend({ requestId: id }))
    .query(({ input: { subChatId, toolCallId, requestId } }) =>
      a2uiUpstream.getActionOperation({ ...requireFormCall({ subChatId, toolCallId }), requestId }),
    ),

  /** Lets the user go on after actions whose answers were lost. */
  verifyActions: identityProcedure
    .input(keySchema)
    .mutation(({ input }) => a2uiUpstream.verifyActions(requireFormCall(input))),
});
