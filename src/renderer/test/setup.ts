import { configure } from '@testing-library/react';
import { beforeEach } from 'vitest';
import { toast } from '#renderer/platform/design/toast.tsx';
import { followTexts, loadLazyTexts } from '#renderer/platform/locale/loaded-texts.ts';
import { forgetPrivate } from '#renderer/platform/storage/private-storage.ts';
// The first toast loads this, which takes longer than a test waits if the computer is busy.
import '#renderer/platform/design/toaster.tsx';

// By default `findBy…` and `waitFor` give up after a second, which a busy computer may need.
configure({ asyncUtilTimeout: 30_000 });

// A real page loads its texts before it renders anything.
await followTexts();
await loadLazyTexts();

// The test files share their modules, so a later one would find what an earlier one has left.
beforeEach(() => {
  forgetPrivate('');
  toast.dismiss();
});
