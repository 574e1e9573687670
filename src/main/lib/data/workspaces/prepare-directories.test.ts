import { statSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { prepareImportedOutputs } from './prepare-directories.ts';

it('creates the outputs folder of an imported task synchronously, and refuses links', () => {
  const task = temporaryDirectory();
  const outputs = prepareImportedOutputs(task);
  expect(statSync(outputs).isDirectory()).toBe(true);
  expect(prepareImportedOutputs(task)).toBe(path.join(task, 'outputs'));

  const linked = temporaryDirectory();
  symlinkSync(outputs, path.join(linked, 'outputs'));
  for (const directory of ['relative', linked, path.join(linked, 'outputs')]) {
    expect(() => prepareImportedOutputs(directory)).toThrow('WORKSPACE_UNAVAILABLE');
  }
});
