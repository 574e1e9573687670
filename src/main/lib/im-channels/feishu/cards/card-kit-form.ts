import type { CardContent } from './card-content.ts';

/** The element that grows while the agent writes. */
export const streamedElementId = 'answer';

/** Converts a card to the form that the platform can update. */
export function toCardKit(
  { config, elements }: CardContent,
  { isStreaming = false } = {},
): Record<string, unknown> {
  return {
    schema: '2.0',
    config: {
      update_multi: config.update_multi,
      locales: config.locales,
      streaming_mode: isStreaming,
    },
    body: {
      elements: elements.map((element, index) =>
        isStreaming && index === 0 ? { ...element, element_id: streamedElementId } : element,
      ),
    },
  };
}
