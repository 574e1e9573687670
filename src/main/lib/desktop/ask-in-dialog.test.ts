import { expect, test } from 'vitest';
import type { Shell } from '#platform/shell/api.ts';
import { hostileTexts } from '#test/hostile-approvals.ts';
import { askInDialog } from './ask-in-dialog.ts';

test.for(hostileTexts)('%s hide nothing in a dialog', async ([, subject, decisive]) => {
  let detail = '';
  const shell = {
    windows: { focused: () => undefined },
    dialogs: {
      async message(_window, options) {
        detail = options.detail ?? '';
        return 0;
      },
    },
  } as Pick<Shell, 'dialogs' | 'windows'>;
  const request = { subject, details: [{ name: 'NODE_OPTIONS', value: '--import=a.mjs' }] };
  expect(await askInDialog({ title: 'Run this?', request, action: 'Run' }, shell)).toBe(true);
  expect(detail).toContain(decisive);
  expect(detail).toContain('NODE_OPTIONS: --import=a.mjs');
  expect(detail.split('\n').length).toBeLessThan(10);
});
