import { expect, test } from 'vitest';
import type { EmbeddedFrame } from '#platform/shell/api.ts';
import { silentLogger } from '#shared/logger.ts';
import { executeInIframeByOrigin, listInjectableOrigins } from './frame-scripts.ts';

function createFrame(
  url: string,
  parent: EmbeddedFrame | null = null,
  answer: () => unknown = () => url,
): EmbeddedFrame {
  return { id: url, url, parent, isGone: false, evaluate: async () => answer() };
}

test('a package reaches only the registered sites in its own pages', async () => {
  const own = createFrame('mcp-app://own/page');
  const other = createFrame('mcp-app://other/page');
  const fail = (): never => {
    throw new Error('Busy');
  };
  const frames = [
    own,
    other,
    createFrame('https://calendar.example/week', own),
    createFrame('https://calendar.example/busy', own, fail),
    createFrame('https://calendar.example/private', other),
    createFrame('https://mail.example/', own),
    createFrame('https://forms.example/', own, fail),
  ];
  const deps = {
    origins: ['https://calendar.example', 'https://forms.example', 'https://closed.example'],
    listFrames: () => frames,
    isOwnView: (address: string) => address === own.url,
    log: silentLogger,
  };
  const run = (origin: string): Promise<unknown> => executeInIframeByOrigin(origin, 'code', deps);
  expect(listInjectableOrigins(deps)).toEqual([
    'https://calendar.example',
    'https://forms.example',
  ]);
  expect(await run('https://calendar.example')).toBe('https://calendar.example/week');
  await expect(run('https://mail.example')).rejects.toThrow('not registered');
  await expect(run('https://closed.example')).rejects.toThrow('no live frame found');
  await expect(run('https://forms.example')).rejects.toThrow('Busy');
  await expect(run('calendar')).rejects.toThrow('Invalid origin: calendar');
});
