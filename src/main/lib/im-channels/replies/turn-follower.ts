import * as z from 'zod';
import type { ChatSessions } from '#main/lib/chat-sessions/create-chat-sessions.ts';
import type { AgentTurnEventStream } from '#main/lib/chat-sessions/turn-events/agent-turn-event-stream.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { AgentTurnEvent, TurnToolCall } from '#shared/chat-session/agent-turn-events.ts';
import { isRecord } from '#shared/json.ts';
import { channelToolNames } from '#shared/im-channels/tool-names.ts';
import type { LiveReplies } from './live-replies.ts';
import type { OpenReplies } from './open-replies.ts';
import type { ReplyDispatcher } from './reply-dispatcher.ts';
import type { ReplyWatch } from './reply-watch.ts';
import { normalizeObservedToolCall, toToolProgressStep } from './tool-progress.ts';

interface Deps {
  dispatcher: ReplyDispatcher;
  live: LiveReplies;
  openReplies: OpenReplies;
  turnEvents: Pick<AgentTurnEventStream, 'subscribe'>;
  getChatSessions: () => Pick<ChatSessions, 'sessions' | 'extensions' | 'queue'>;
}

const text = z.string().min(1);
/** The part of a turn's caller context that says where its answer goes. */
const imCallerSchema = z.object({
  source: z.literal('im'),
  channelId: text,
  conversationId: text,
  conversationType: z.enum(['direct', 'group']).optional().catch(undefined),
  replyContext: z.record(z.string(), z.unknown()).optional().catch(undefined),
  deliveryPurpose: z.literal('proactive').optional().catch(undefined),
  senderId: text.optional().catch(undefined),
  senderStaffId: text.optional().catch(undefined),
});

/** Returns whether somebody in the conversation from which a turn came may answer its questions. */
export function hasAsker(callerContext: unknown): boolean {
  const { data: caller } = imCallerSchema.safeParse(callerContext);
  return caller !== undefined && (caller.conversationType !== 'group' || Boolean(caller.senderId));
}

/** Follows the turns of chat platforms, and passes what they produce to the reply dispatcher. */
export class TurnFollower {
  readonly #deps: Deps;
  #stopHolding: Dispose | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Once disposed, it holds the messages of chat platforms in their queues until the next start. */
  start(): Dispose {
    const { turnEvents, getChatSessions, dispatcher, openReplies } = this.#deps;
    const { sessions, extensions } = getChatSessions();
    this.#stopHolding?.();
    const stopEvents = turnEvents.subscribe((subChatId, event) => this.#onEvent(subChatId, event));
    const stopArtifacts = extensions.consumers.register({
      onEvent: ({ subChatId }, event) => {
        if (event.type !== 'artifact-available' || event.artifact.disposition !== 'published')
          return;
        const watch = dispatcher.getWatch(subChatId);
        if (watch) dispatcher.upsertPendingMedia(watch, event.artifact);
      },
    });
    // The queue can have started turns before the channels were ready.
    for (const subChatId of sessions.getRunningTaskIds()) {
      const watch = this.#begin(subChatId);
      if (!watch) continue;
      watch.isWhole = false;
      if (watch.turn?.readAnswer) openReplies.add(watch);
    }
    return () => {
      // While the application quits, a turn can still end. Nobody would deliver the answer to the next message.
      this.#stopHolding = extensions.startGates.register(
        ({ callerContext }) => !imCallerSchema.safeParse(callerContext).success,
      );
      stopEvents();
      stopArtifacts();
    };
  }

  #onEvent(subChatId: string, event: AgentTurnEvent): void {
    const { dispatcher, live, openReplies } = this.#deps;
    if (event.type === 'turn.started') {
      const begun = this.#begin(subChatId);
      // A crash ends the turn for good even if the message has not left the queue yet.
      if (begun && this.#answersQueuedInput(subChatId)) openReplies.add(begun);
    }
    const watch = dispatcher.getWatch(subChatId);
    if (!watch?.turn || watch.completing) return;
    switch (event.type) {
      case 'user.message':
        openReplies.add(watch);
        break;
      case 'assistant.delta':
        watch.appendText(event.segmentId, event.text);
        live.scheduleStreamingUpdate(watch);
        break;
      case 'tool.started':
      case 'tool.updated':
        this.#showCall(watch, event.call);
        break;
      case 'tool.completed':
      case 'tool.failed':
      case 'tool.cancelled': {
        const state = event.type === 'tool.completed' ? 'completed' : 'failed';
        if (watch.endStep(event.callId, state)) live.showTools(watch);
        break;
      }
      case 'turn.completed':
        void dispatcher.sendTerminalMessageInContext(subChatId, { text: event.finalText });
        break;
      case 'turn.failed':
        void dispatcher.sendTerminalMessageInContext(subChatId, { error: event.error });
        break;
      case 'turn.cancelled':
        // While the application closes, nothing can be sent. The conversation is told at the next start.
        if (watch.turn.finalStatus === 'interrupted') dispatcher.unwatch(subChatId);
        else void dispatcher.sendTerminalMessageInContext(subChatId, 'stopped');
        break;
      case 'turn.started':
      case 'assistant.segment-finalized':
      case 'plan.updated':
      case 'form.available':
        break;
    }
  }

  #answersQueuedInput(subChatId: string): boolean {
    const { items } = this.#deps.getChatSessions().queue.getQueueState(subChatId);
    return items.some(({ state }) => state === 'starting');
  }

  /** Prepares the answer of a turn that came from a chat platform, or that reports to one. */
  #begin(subChatId: string): ReplyWatch | undefined {
    const { dispatcher, getChatSessions } = this.#deps;
    const turn = getChatSessions().sessions.getRunningTurn(subChatId);
    if (!turn) return undefined;
    const { data: caller } = imCallerSchema.safeParse(turn.callerContext);
    const registered = dispatcher.getWatch(subChatId);
    const isWaiting = registered && !registered.turn;
    if (!caller && !isWaiting) return undefined;
    const watch = caller ? dispatcher.watch(toWatchInput(subChatId, caller)) : registered!;
    watch.turn = turn;
    watch.lane = turn.hostTurnId;
    return watch;
  }

  #showCall(watch: ReplyWatch, call: TurnToolCall): void {
    // The steps of sub-agents would hide those of the agent that the user talks to.
    if (call.state !== 'input-available' || call.parentToolUseId !== null) return;
    // It is announced when the model has finished thinking, so it would only delay the tools that follow.
    if (call.name === 'Thinking') return;
    const { name, input } = normalizeObservedToolCall(call);
    if (name === channelToolNames.sendMedia) noteSentFiles(watch, input);
    watch.updateStep(toToolProgressStep(call.id, call));
    this.#deps.live.showTools(watch);
  }
}

/** Tells a conversation that its message was removed from the queue. */
export function followDiscardedInputs(
  queue: Pick<ChatSessions['queue'], 'onInputsDiscarded'>,
  dispatcher: Pick<ReplyDispatcher, 'onQueuedMessageDiscarded'>,
): Dispose {
  return queue.onInputsDiscarded(({ items }) => {
    for (const { callerContext } of items) {
      const { data: caller } = imCallerSchema.safeParse(callerContext);
      if (caller) void dispatcher.onQueuedMessageDiscarded(caller);
    }
  });
}

function toWatchInput(subChatId: string, caller: z.infer<typeof imCallerSchema>) {
  const { source: _, senderId, senderStaffId, ...target } = caller;
  return {
    subChatId,
    ...target,
    askerIds: [senderId, senderStaffId].filter((id) => id !== undefined),
  };
}

/** The answer does not bring a file again that the agent has sent itself. */
function noteSentFiles(watch: ReplyWatch, input: unknown): void {
  const { images, files } = isRecord(input) ? input : {};
  for (const file of [images, files].flat()) {
    if (isRecord(file) && typeof file.path === 'string') watch.sentFiles.add(file.path);
  }
}
