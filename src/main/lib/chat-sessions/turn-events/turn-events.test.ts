import { expect, test } from 'vitest';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import { silentLogger } from '#shared/logger.ts';
import type { Annotation } from '#shared/messages/annotations/records.ts';
import { AgentTurnEventStream } from './agent-turn-event-stream.ts';
import { collectTurnAnnotations } from './annotation-readers.ts';
import {
  collectUserFileReferences,
  toA2uiOutboundSummary,
  toPlanEntries,
} from './event-readers.ts';
import { ChatSessionToAgentTurnEventAdapter } from './turn-event-adapter.ts';

test('a completion closes open text and tool calls, and nothing follows it', () => {
  const adapter = new ChatSessionToAgentTurnEventAdapter('turn');
  adapter.consume({ type: 'text-delta', id: 'a', delta: 'Half' });
  adapter.consume({
    type: 'tool-input-start',
    toolCallId: 'c',
    toolName: 'Bash',
    parentToolUseId: null,
  });
  expect(adapter.complete()).toMatchObject([
    { type: 'assistant.segment-finalized', segment: { text: 'Half' } },
    { type: 'tool.cancelled', callId: 'c' },
    { type: 'turn.completed', finalText: 'Half', resultViewComplete: false },
  ]);
  const late = adapter.consume({ type: 'text-delta', id: 'b', delta: 'Late' });
  expect([...late, ...adapter.complete(), ...adapter.cancel()]).toEqual([]);
});

test('what a sub-agent writes does not leave its turn incomplete', () => {
  const adapter = new ChatSessionToAgentTurnEventAdapter('turn');
  const text = { toolCallId: 'agent:text', toolName: 'TaskText', parentToolUseId: 'agent' };
  adapter.consume({ type: 'tool-input-available', ...text, input: { text: 'Counting.' } });
  adapter.consume({ type: 'text-delta', id: 'a', delta: 'Seven.' });
  adapter.consume({ type: 'text-end', id: 'a' });
  const [end, ...others] = adapter.complete();
  expect(others).toEqual([]);
  expect(end).toMatchObject({ type: 'turn.completed', finalTextId: 'a' });
  expect(end).not.toHaveProperty('resultViewComplete');
});

test('readers pass on only well-formed fields', () => {
  expect(toPlanEntries({ todos: [{ content: ' ' }, { content: ' Go ', priority: 'x' }] })).toEqual([
    { content: 'Go', priority: 'medium', status: 'pending' },
  ]);
  const file = { type: 'data-file', data: { filename: 'a.txt', base64Data: 'AA', mention: 1 } };
  expect(collectUserFileReferences([null, file])).toEqual([{ filename: 'a.txt' }]);
  const presentation = {
    toolCallId: 'c',
    schemaVersion: 1,
    protocolVersion: '1',
    presentationMessages: [1],
  };
  expect(toA2uiOutboundSummary({ ...presentation, resourceDigest: '' })).toBeUndefined();
});

test('a form is announced without its messages, as long as its turn runs', () => {
  const stream = new AgentTurnEventStream({ log: silentLogger });
  const events: AgentTurnEvent[] = [];
  stream.subscribe((_subChatId, event) => events.push(event));
  const form = { toolCallId: 'c', schemaVersion: 1, protocolVersion: '1', resourceDigest: 'd' };
  const announce = () => stream.observeForm('s', { ...form, presentationMessages: [1, 2] });
  stream.begin('s', 'turn');
  announce();
  stream.complete('s');
  announce();
  expect(events).toMatchObject([
    { type: 'turn.started' },
    { type: 'form.available', turnId: 'turn', form: { ...form, presentationMessageCount: 2 } },
    { type: 'turn.completed' },
  ]);
  expect(events[1]).not.toHaveProperty('form.presentationMessages');
});

test.each([
  ['image-point', { coordinateSpace: 'normalized-image', x: 1, y: 0 }, true],
  ['image-point', { coordinateSpace: 'normalized-image', x: 1.2, y: 0 }, false],
  ['file-text-selection', { start: 3 }, true],
  ['file-text-selection', { start: 3, offsetUnit: 'byte' }, false],
  ['file-text-selection', { start: 3, referenceSpace: 'source-text' }, false],
])('an annotation of an %s with %o has a location: %s', (kind, value, hasLocation) => {
  const data: Annotation = {
    schemaVersion: 1,
    annotationId: 'a',
    source: { type: 'description', description: 'Page' },
    target: { type: `nuvikwork/local-${kind}`, description: 'Quoted', value },
  };
  const [annotation] = collectTurnAnnotations([{ type: 'data-annotation', data }]);
  expect(annotation?.location !== undefined).toBe(hasLocation);
});
