import type { AgentResponseEvent, PreviewAgentEvent } from '#shared/apps/agents/response-events.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AgentResponseContext, ResponseAccess } from './response-access.ts';
import type { ResponseRuns } from './response-runs.ts';
import type { ResponseAdmissionRepository } from './response-store.ts';

export interface StreamOptions {
  /** The number of the last event that the reader has. */
  readonly startingAfter?: number;
  readonly includePreview?: boolean;
  readonly signal?: AbortSignal;
}

interface Deps {
  readonly access: ResponseAccess;
  readonly store: Pick<ResponseAdmissionRepository, 'readNext' | 'waitForChange' | 'release'>;
  readonly runs: Pick<ResponseRuns, 'onPreview'>;
}

const maxUnreadPreviews = 1000;

/** Returns the events of a response after the given one, and then each new one as it happens. */
export function streamResponseEvents(
  deps: Deps,
  context: AgentResponseContext,
  responseId: string,
  options: StreamOptions = {},
): AsyncGenerator<AgentResponseEvent, void> {
  const { access } = deps;
  access.open(context);
  access.locate(context, responseId);
  const { startingAfter = 0 } = options;
  if (!Number.isSafeInteger(startingAfter) || startingAfter < 0) {
    const message = 'startingAfter must be the number of an event';
    throw new AgentCapabilityError('INVALID_REQUEST', message, { param: 'startingAfter' });
  }
  return readEvents(deps, context, responseId, options);
}

async function* readEvents(
  { access, store, runs }: Deps,
  context: AgentResponseContext,
  responseId: string,
  { startingAfter = 0, includePreview = false, signal }: StreamOptions,
): AsyncGenerator<AgentResponseEvent, void> {
  const { appId, signal: bindingSignal } = context.binding;
  const assertUsable = access.captureUsability(context);
  const ended = AbortSignal.any(
    [access.ended, bindingSignal, signal].filter((one) => one !== undefined),
  );
  const previews: { after: number; event: PreviewAgentEvent }[] = [];
  const stopPreviews = includePreview
    ? runs.onPreview((preview) => {
        if (preview.event.responseId !== responseId) return;
        previews.push(preview);
        if (previews.length > maxUnreadPreviews) previews.shift();
      })
    : undefined;
  let cursor = startingAfter;
  try {
    while (!signal?.aborted) {
      assertUsable();
      const { event, version, terminal } = store.readNext(appId, responseId, cursor);
      // A preview comes before the stored events that followed it.
      if (previews[0] && (!event || previews[0].after < event.sequenceNumber)) {
        yield previews.shift()!.event;
      } else if (event) {
        cursor = event.sequenceNumber;
        yield event;
      } else if (terminal) {
        return;
      } else {
        await store.waitForChange(appId, responseId, version, ended);
      }
    }
  } finally {
    stopPreviews?.();
    store.release(responseId);
  }
}
