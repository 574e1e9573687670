import type { SpaceMessage } from '#shared/spaces/conversation.ts';
import type { SpaceDraft, SpaceMessages } from './space-messages.ts';
import type { TurnControl } from './turn-control.ts';

export interface WrittenMessage extends SpaceDraft {
  /** Files on this computer, which are added to those of the drive before the message is sent. */
  paths: readonly string[];
}

/** What the user can do in the conversation of a space. */
export interface SpaceActions {
  /** Resolves once the message is sure to be delivered. If it throws, the text returns to the message box. */
  send: (message: WrittenMessage) => Promise<unknown>;
  stop: () => Promise<unknown>;
  /** Sends a message again, or finds out what has become of it if that is unknown. */
  retry: (commandId: string) => Promise<unknown>;
}

export interface SpaceControls {
  messages: SpaceMessages;
  turn: TurnControl;
  upload: (paths: readonly string[]) => Promise<SpaceMessage['files']>;
}

export function createSpaceActions({ messages, turn, upload }: SpaceControls): SpaceActions {
  return {
    send: async ({ paths, ...draft }) =>
      messages.send({ ...draft, files: [...draft.files, ...(await upload(paths))] }),
    stop: () => (turn.read().canRetryStop ? turn.retryStop() : turn.stop()),
    retry: (commandId) =>
      messages.isUnknown(commandId) ? messages.recover(commandId) : messages.resend(commandId),
  };
}
