import { expect, test } from 'vitest';
import {
  decodeServiceText,
  encodeAsrAudioFrame,
  parseAsrServiceMessage,
  SentenceTable,
  validateAsrResultMessage,
} from './task-messages.ts';

const invalid = '服务消息格式、大小或字段不合法';

test('an audio frame carries its task, its place and its audio', () => {
  const frame = encodeAsrAudioFrame('a'.repeat(200), 0x01020304, new Uint8Array(100).fill(9));
  expect([...frame.subarray(0, 3)]).toEqual([0x0a, 0xc8, 0x01]);
  expect([...frame.subarray(203, 210)]).toEqual([0x12, 0x68, 1, 2, 3, 4, 9]);
  expect(frame).toHaveLength(309);
  expect(encodeAsrAudioFrame('a'.repeat(4096), 0, new Uint8Array(65_536))).toHaveLength(69_643);
});

test.each([
  ['', 0, 1, '任务 ID 必须非空'],
  ['a'.repeat(4097), 0, 1, '任务 ID 超过 4096 字节'],
  ['语'.repeat(2000), 0, 1, '任务 ID 超过 4096 字节'],
  ['a', -1, 1, '音频序号超出范围'],
  ['a', 1.5, 1, '音频序号超出范围'],
  ['a', 0, 0, '音频内容必须为 1..65536 字节'],
  ['a', 0, 65_537, '音频内容必须为 1..65536 字节'],
])('refuses a frame that breaks a limit (%#)', (id, sequence, length, message) => {
  expect(() => encodeAsrAudioFrame(id, sequence, new Uint8Array(length))).toThrow(message);
});

const completed = {
  version: 1,
  type: 'completed',
  transactionId: 't',
  payload: { lastSequence: 2 ** 31 - 1, finalText: '', finalTextSource: 'asr', tidyStatus: null },
};
const failed = {
  version: 1,
  type: 'error',
  payload: { code: 'BUSY', message: '', fatal: true, retryable: false },
};

test('reads messages of the service up to their limits', () => {
  expect(parseAsrServiceMessage(JSON.stringify({ ...completed, more: 1 }))).toEqual(completed);
  expect(parseAsrServiceMessage(JSON.stringify(failed))).toEqual(failed);
  const longest = JSON.stringify(completed).padEnd(262_144);
  expect(parseAsrServiceMessage(longest)).toEqual(completed);
  expect(() => parseAsrServiceMessage(`${longest} `)).toThrow(invalid);
});

test.each([
  { ...completed, version: '1' },
  { ...completed, type: 'commit' },
  { ...completed, payload: 'x' },
  { ...completed, payload: undefined },
  { ...completed, transactionId: undefined },
  { ...completed, transactionId: '' },
  { ...completed, payload: { ...completed.payload, lastSequence: 2 ** 31 } },
  { ...failed, payload: { ...failed.payload, retryable: true } },
  { ...failed, payload: { ...failed.payload, code: 'busy' } },
])('refuses a malformed message of the service (%#)', (message) => {
  expect(() => parseAsrServiceMessage(JSON.stringify(message))).toThrow(invalid);
});

test('an outcome names its task, and an acknowledgement is none', () => {
  const validate = (message: object) => () => validateAsrResultMessage(JSON.stringify(message));
  expect(validate(completed)()).toEqual(completed);
  expect(validate(failed)).toThrow(invalid);
  expect(validate({ ...completed, type: 'commit_ack' })).toThrow(invalid);
  expect(validate({ ...completed, type: 'result', payload: {} })).toThrow(invalid);
});

test('decodes only valid UTF-8', () => {
  expect(decodeServiceText(Uint8Array.of(0xf0, 0x9f, 0x98, 0x80))).toBe('😀');
  const broken = [[0xc0, 0x80], [0xed, 0xa0, 0x80], [0xf4, 0x90, 0x80, 0x80], [0x80], [0xe2, 0x82]];
  for (const bytes of broken)
    expect(() => decodeServiceText(Uint8Array.from(bytes))).toThrow(invalid);
  expect(() => decodeServiceText(new Uint8Array(262_145))).toThrow(invalid);
});

test('a sentence can change until it is final', () => {
  const table = new SentenceTable();
  const update = (index: number, text: string, isFinal: boolean): void =>
    table.update({ sentences: [{ index, text, isFinal }] });
  update(1, 'b', false);
  update(0, 'a', true);
  update(1, 'c', true);
  expect(table.list().map(({ text }) => text)).toEqual(['a', 'c']);
  expect(() => update(0, 'x', true)).toThrow(invalid);
});
