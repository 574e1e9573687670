import { isRecord, parseJson } from '#shared/json.ts';
import { cutStreamFailure } from '../event-stream.ts';
import { failureOfStreamError } from '../model-failure.ts';

type Fields = Record<string, unknown>;

/**
 * Repairs the events of one Responses answer, in which servers of open models omit fields that clients require.
 * Throws if the server reports an error or ends too early.
 */
export async function* normalizeResponseEvents(
  events: AsyncIterable<string>,
): AsyncGenerator<Fields, void> {
  const itemIds: unknown[] = [];
  for await (const data of events) {
    const event = parseJson(data);
    if (!isRecord(event)) continue;
    if (event.type === 'error' || event.error) throw failureOfStreamError(event.error ?? event);
    if (event.type === 'response.failed') {
      throw failureOfStreamError(isRecord(event.response) ? event.response.error : undefined);
    }
    const item = isRecord(event.item) && { ...event.item, id: event.item.id ?? event.item.call_id };
    if (item && event.type === 'response.output_item.added') itemIds.push(item.id);
    const index = itemIds.indexOf(item ? item.id : event.item_id);
    yield {
      ...(index >= 0 && { output_index: index }),
      ...event,
      ...(item && { item }),
      ...(isRecord(event.response) && {
        response: { created_at: 0, model: '', ...event.response },
      }),
    };
    if (event.type === 'response.completed' || event.type === 'response.incomplete') return;
  }
  throw cutStreamFailure();
}
