import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getLanguage } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getCurrentProxySnapshot } from '#main/lib/network/proxy/proxy-snapshot.ts';
import { readAddressMap } from '#main/lib/network/transport/address-map.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { errorCode } from '#shared/errors.ts';
import type { TaskTarget } from '#shared/voice/asr-sdk-dev.ts';
import type { CompletedPayload } from '#shared/voice/task-messages.ts';
import { getVoiceInputSettings } from '../input-settings.ts';
import { preparePolish } from '../polish/prepare-polish.ts';
import { recordChatInputVoiceHistory, recordVoiceInputHistory } from '../words/history.ts';
import { getEnabledVoiceInputHotwords, recordVoiceInputHotwordUsage } from '../words/hotwords.ts';
import type { TaskText } from './recognition-bridge.ts';

const polishMs = 20_000;
const log = createCategoryLogger('VoiceSync');

/**
 * Prepares what the user's words, settings and models add to the recognition of one task. Throws if the page shows another
 * identity than the current one.
 */
export function prepareTaskText(sessionId: string, target: TaskTarget): TaskText {
  const scope = captureLocalIdentityScope(target.identityScope);
  let isRecorded = false;
  const recordOnce = (rawText: string, finalText = rawText, isInserted = true): void => {
    if (isRecorded) return;
    isRecorded = true;
    runWithChatIdentityScope(scope, () => record(sessionId, rawText, finalText, isInserted));
  };
  return runWithChatIdentityScope(scope, () => {
    const prepared = preparePolish(target).catch(() => undefined);
    const polish = async (
      payload: CompletedPayload,
      signal: AbortSignal,
    ): Promise<CompletedPayload> => {
      const run = await prepared;
      if (!run || !payload.finalText) return payload;
      try {
        const finalText = await withDeadline(polishMs, (ending) => run(payload.finalText, ending), {
          signal,
        });
        return { ...payload, finalText, finalTextSource: 'tidy', tidyStatus: 'succeeded' };
      } catch (error) {
        signal.throwIfAborted();
        log.warn('Failed to polish dictated text', { code: errorCode(error) });
        return { ...payload, tidyStatus: error instanceof DeadlineError ? 'timeout' : 'failed' };
      }
    };
    return {
      request: {
        language: getVoiceInputSettings().language ?? getLanguage().slice(0, 2),
        hotwords: getEnabledVoiceInputHotwords(),
        // The local service reaches the speech server through the user's proxy.
        ...(readAddressMap(process.env)?.gatewayDiscovery && {
          proxy: getCurrentProxySnapshot().proxyUrl ?? '',
        }),
      },
      complete: (payload, signal) =>
        runWithChatIdentityScope(scope, async () => {
          const stopping = new AbortController();
          signal.onAbort(() => stopping.abort());
          const completed = await polish(payload, stopping.signal);
          recordOnce(payload.finalText, completed.finalText);
          return completed;
        }),
      abandon: (rawText) => recordOnce(rawText, rawText, false),
      recover: (rawText) => recordOnce(rawText),
    };
  });
}

/** A failure must not cost the user the text. */
function record(sessionId: string, rawText: string, finalText: string, isInserted = true): void {
  if (!finalText) return;
  const texts = { rawText, finalText };
  const insertResult = { ok: false, reason: 'The page was closed' } as const;
  try {
    recordVoiceInputHotwordUsage(rawText, { sessionId });
    if (isInserted) recordChatInputVoiceHistory(texts);
    else recordVoiceInputHistory({ ...texts, insertResult });
  } catch (error) {
    log.warn('Failed to record a dictation', { sessionId, code: errorCode(error) });
  }
}
