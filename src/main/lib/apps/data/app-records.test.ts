import { expect, onTestFinished, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { AppRecords } from './app-records.ts';

test('records keep their revisions and survive a restart', () => {
  const directory = temporaryDirectory();
  const changes: unknown[] = [];
  const first = new AppRecords(directory, (key, value) => changes.push([key, value]));
  expect(first.handle('read', { key: 'items' })).toEqual({ value: null, revision: 0 });
  first.handle('write', { key: 'items', value: ['letter'], expectedRevision: 0 });
  expect(() => first.write('items', [], 0)).toThrow('"items" has changed in the meantime');
  first.write('items', null, 1);
  // A record that was deleted and written again does not fit an old revision.
  expect(() => first.write('items', [], 0)).toThrow('"items" has changed in the meantime');
  first.write('items', ['report'], 2);
  expect(changes).toEqual([
    ['items', ['letter']],
    ['items', null],
    ['items', ['report']],
  ]);
  first.close();
  const second = new AppRecords(directory, () => {});
  onTestFinished(() => second.close());
  expect(second.read('items')).toEqual({ value: ['report'], revision: 3 });
});

test('an application cannot store more than its quota, and can still make room', () => {
  const records = new AppRecords(temporaryDirectory(), () => {}, 1000);
  onTestFinished(() => records.close());
  records.write('first', 'x'.repeat(900), 0);
  expect(() => records.write('second', 'x'.repeat(200), 0)).toThrow('that it may store');
  expect(() => records.handle('write', { key: '', value: 1, expectedRevision: 0 })).toThrow('key');
  records.write('first', 'short', 1);
  records.write('second', 'x'.repeat(200), 0);
  // Keys take room too.
  const fill = (): void => {
    for (let index = 0; index < 10; index += 1) records.write(`${index}`.repeat(200), 1, 0);
  };
  expect(fill).toThrow('that it may store');
});
