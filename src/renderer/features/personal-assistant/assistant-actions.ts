import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import {
  createSpaceActions,
  type SpaceActions,
  type SpaceControls,
  type WrittenMessage,
} from '#renderer/platform/spaces/conversation/space-actions.ts';
import { CodedError } from '#shared/errors.ts';
import type { Track } from './tracking.ts';

interface Deps extends SpaceControls {
  track: Track;
  isCurrent: () => boolean;
  /** Returns whether something can run the assistant's turns at the moment. */
  canExecute: () => boolean;
}

const log = createPageLogger('PersonalAssistant');
const surface = 'conversation';

/** Creates what the user can do in the conversation with the assistant. */
export function createAssistantActions(deps: Deps): SpaceActions {
  const { messages, turn, upload, track, isCurrent, canExecute } = deps;
  const common = createSpaceActions(deps);
  let recovering: string | undefined;

  const sendAssistantMessage = async ({ paths, ...draft }: WrittenMessage): Promise<'queued'> => {
    // The user may write before the conversation has loaded.
    await messages.whenLoaded().catch(() => {});
    const { isGenerating, isRestoring, isAmbiguous } = turn.read();
    if (isGenerating || isRestoring || isAmbiguous || !isCurrent()) {
      throw new CodedError('COMPOSER_NOT_READY');
    }
    const action = 'send';
    const has_attachments = paths.length + draft.files.length > 0;
    track('PERSONAL_ASSISTANT_ACTION_CLK', { action, surface, has_attachments });
    const report = (result: string): void => {
      if (isCurrent()) track('PERSONAL_ASSISTANT_RESULT', { action, result });
    };
    const files = await upload(paths).catch((error: unknown) => {
      report('failed');
      throw error;
    });
    await messages.send(
      { ...draft, files: [...draft.files, ...files] },
      { onSettled: (outcome) => report(outcome?.status.toLowerCase() ?? 'unavailable') },
    );
    return 'queued';
  };

  const stopAssistantTurn = async (): Promise<void> => {
    const { isPending, canStop, canRetryStop } = turn.read();
    if (isPending || !(canStop || canRetryStop)) return;
    const action = 'stop';
    track('PERSONAL_ASSISTANT_ACTION_CLK', { action, surface });
    const report = (result: string): void => {
      if (isCurrent()) track('PERSONAL_ASSISTANT_RESULT', { action, result });
    };
    try {
      await common.stop();
      report('accepted');
    } catch (error) {
      report('failed');
      throw error;
    }
  };

  const retryAssistantMessage = async (commandId: string): Promise<void> => {
    if (!isCurrent()) return;
    track('PERSONAL_ASSISTANT_ACTION_CLK', { action: 'message_retry', surface });
    if (!messages.isUnknown(commandId)) {
      if (canExecute()) await common.retry(commandId);
      return;
    }
    if (recovering !== undefined) return;
    recovering = commandId;
    try {
      await common.retry(commandId);
    } catch (error) {
      const errorType = error instanceof Error ? error.constructor.name : typeof error;
      log.warn('Message recovery request failed', { commandId, errorType });
    } finally {
      recovering = undefined;
    }
  };

  return { send: sendAssistantMessage, stop: stopAssistantTurn, retry: retryAssistantMessage };
}
