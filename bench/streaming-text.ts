// Checks that appending to a streaming message costs the same however long the message already is.
import { MessagePartProjectionAccumulator } from '#shared/messages/message-accumulator.ts';
import { medianTime, report } from './figures.ts';

function appendDeltas(accumulator: MessagePartProjectionAccumulator): void {
  for (let index = 0; index < 50_000; index++) {
    accumulator.applyWithPatch({ type: 'text-delta', id: '1', delta: 'some words ' });
  }
}

const empty = medianTime(9, () => appendDeltas(new MessagePartProjectionAccumulator()));
const long = new MessagePartProjectionAccumulator();
for (let round = 0; round < 8; round++) appendDeltas(long);
report({
  name: '50,000 text deltas onto a 4 MB message',
  value: medianTime(5, () => appendDeltas(long)),
  unit: 'ms',
  baseline: { name: 'onto an empty one', value: empty },
  aim: Math.ceil(empty * 5),
});
