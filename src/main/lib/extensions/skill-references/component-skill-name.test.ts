import { expect, it } from 'vitest';
import { parseRovodizEkillRuntimeName } from './component-skill-name.ts';

it.each([
  ['component-charts:draw', { pluginName: 'component-charts', publicName: 'draw' }],
  ['component-charts:draw:pie', { pluginName: 'component-charts', publicName: 'draw:pie' }],
  ['component-charts', null],
  ['component-charts:', null],
  [':draw', null],
  ['component-:draw', null],
  ['other:draw', null],
])('splits %s', (name, parts) => {
  expect(parseRovodizEkillRuntimeName(name)).toEqual(parts);
});
