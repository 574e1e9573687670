import * as z from 'zod';
import { eventStream } from '#shared/async/event-stream.ts';
import {
  type SpaceCommand,
  type SpaceCommandResult,
  spaceCommandSchema,
  spaceInteractionSchema,
} from '#shared/spaces/conversation.ts';
import type { OutgoingSpaceMessage } from '#shared/spaces/watch.ts';
import type { CollaborationContext } from '../collaboration-context.ts';
import { measureOperation } from '../diagnostics/operation-metrics.ts';
import type { SendCommand } from '../outbox/outbox.ts';
import {
  addressSchema,
  contextSchema,
  findAddress,
  idSchema,
  spaceProcedure,
} from './space-procedure.ts';

const outgoingSchema = contextSchema.extend({ commandId: idSchema });
const messageSchema = addressSchema.extend({ commandId: idSchema, messageId: idSchema });

async function execute(
  spaces: CollaborationContext,
  address: z.infer<typeof addressSchema>,
  command: SpaceCommand,
): Promise<SpaceCommandResult & { contextId: string }> {
  const checked = spaceCommandSchema.parse(command);
  const result = await spaces.execute(await findAddress(spaces, address), checked);
  return { ...result, contextId: spaces.id };
}

/** What users do in a conversation. Each `commandId` is carried out once, also if the page repeats it. */
export const commandProcedures = {
  /** Resolves once the message has arrived or was refused, or with the status "UNKNOWN" if no answer comes. */
  sendMessage: spaceProcedure
    .input(
      addressSchema.extend({
        commandId: idSchema,
        text: z.string(),
        files: z.array(z.unknown()),
        replyTo: idSchema.nullable(),
        isForAssistant: z.boolean(),
      }),
    )
    .mutation(async ({ ctx: { spaces }, input }) => {
      const command = spaceCommandSchema.parse({ ...input, kind: 'send' }) as SendCommand;
      const address = await findAddress(spaces, input);
      const outcome = await measureOperation('message_send', () =>
        spaces.outbox.send(address, command),
      );
      return { ...outcome, contextId: spaces.id };
    }),

  /** Yields the messages of a conversation that are on their way, now and after each change. */
  onOutboxChanged: spaceProcedure
    .input(contextSchema.extend({ conversationId: idSchema }))
    .subscription(async function* ({
      ctx: { spaces },
      input,
      signal,
    }): AsyncGenerator<OutgoingSpaceMessage[], void> {
      const { outbox } = spaces;
      const changes = eventStream(outbox.changed.on, signal);
      yield outbox.list(input.conversationId);
      for await (const conversationId of changes)
        if (conversationId === input.conversationId) yield outbox.list(conversationId);
    }),

  /** Sends a message again that has failed. */
  resendMessage: spaceProcedure
    .input(outgoingSchema)
    .mutation(({ ctx, input }) => ctx.spaces.outbox.resend(input.commandId)),

  /** Asks now whether a message has arrived whose answer was lost. */
  recoverMessage: spaceProcedure
    .input(outgoingSchema)
    .mutation(({ ctx, input }) => ctx.spaces.outbox.recover(input.commandId)),

  /** Drops a message that has failed. */
  discardMessage: spaceProcedure
    .input(outgoingSchema)
    .mutation(({ ctx, input }) => ctx.spaces.outbox.discard(input.commandId)),

  stopMessage: spaceProcedure
    .input(messageSchema)
    .mutation(({ ctx, input: { commandId, messageId, ...address } }) =>
      execute(ctx.spaces, address, { kind: 'stop', commandId, messageId }),
    ),

  editMessage: spaceProcedure
    .input(messageSchema.extend({ expectedRevision: z.int(), text: z.string() }))
    .mutation(({ ctx, input: { commandId, messageId, expectedRevision, text, ...address } }) =>
      execute(ctx.spaces, address, {
        kind: 'edit',
        commandId,
        messageId,
        expectedRevision,
        text,
      }),
    ),

  setMessageReaction: spaceProcedure
    .input(messageSchema.extend({ emoji: z.string(), isSet: z.boolean() }))
    .mutation(({ ctx, input: { commandId, messageId, emoji, isSet, ...address } }) =>
      execute(ctx.spaces, address, { kind: 'react', commandId, messageId, emoji, isSet }),
    ),

  removeMessage: spaceProcedure
    .input(messageSchema.extend({ expectedRevision: z.int().optional() }))
    .mutation(({ ctx, input: { commandId, messageId, expectedRevision, ...address } }) =>
      execute(ctx.spaces, address, { kind: 'remove', commandId, messageId, expectedRevision }),
    ),

  /** Answers a question of the assistant. Returns null if this computer is not connected. */
  submitInteraction: spaceProcedure
    .input(contextSchema.extend({ interaction: spaceInteractionSchema }))
    .mutation(({ ctx, input, signal }) => ctx.spaces.submitInteraction(input.interaction, signal)),
};
