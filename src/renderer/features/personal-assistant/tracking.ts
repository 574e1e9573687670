import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import {
  PERSONAL_ASSISTANT_EVENTS,
  type PersonalAssistantEventFields,
} from '#shared/tracking-events/personal-assistant.ts';

/** Records what the user does with the assistant, and what becomes of it. */
export type Track = (
  event: keyof typeof PERSONAL_ASSISTANT_EVENTS,
  fields: PersonalAssistantEventFields,
) => void;

export function createTracking({ track }: Pick<RpcApi['personalAssistant'], 'track'>): Track {
  // Losing an event is harmless.
  return (event, properties) =>
    void track.mutate({ event_type: PERSONAL_ASSISTANT_EVENTS[event], properties }).catch(() => {});
}
