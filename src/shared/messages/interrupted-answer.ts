import { MessagePartProjectionAccumulator } from './message-accumulator.ts';
import type { Message } from './message.ts';

type Answer = Pick<Message, 'parts' | 'metadata'>;

/** Returns an answer as it looks once its turn was cut off, for example by a crash. */
export function toInterruptedAnswer({ parts, metadata }: Answer): Answer {
  const accumulator = new MessagePartProjectionAccumulator({
    type: 'message-parts-snapshot',
    parts,
    currentTextAcc: '',
    messageMetadata: {},
  });
  accumulator.apply({ type: 'finish' });
  return {
    parts: accumulator.getPartsSnapshot(),
    metadata: { ...metadata, status: 'cancelled', taskStatus: 'interrupted' },
  };
}
