import { expect, it } from 'vitest';
import { resolveActiveVadavor } from './workbench-choice.ts';

it.each([
  ['what the user has chosen', { hasUserSelection: true, selectedId: 'mail' }, 'mail'],
  ['the default if that was switched off', { hasUserSelection: true, selectedId: 'off' }, 'own'],
  ['a package of the user that the page names', { requestedId: 'mine' }, 'mine'],
  ['no other package that the page names', { requestedId: 'mail' }, 'own'],
])('a new task works with %s', (_name, choice, expected) => {
  const entry = (id: string, source = 'builtin', enabled = true) => {
    return { enabled, source, manifest: { id } };
  };
  const registry = [entry('mail'), entry('off', 'builtin', false), entry('mine', 'discovered')];
  expect(resolveActiveVadavor({ registry, defaultId: 'own', ...choice })).toBe(expected);
});
