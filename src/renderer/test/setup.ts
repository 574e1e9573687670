import { beforeEach } from 'vitest';
import { followTexts, loadLazyTexts } from '#renderer/platform/locale/loaded-texts.ts';
import { forgetPrivate } from '#renderer/platform/storage/private-storage.ts';

// A real page loads its texts before it renders anything.
await followTexts();
await loadLazyTexts();

beforeEach(() => forgetPrivate(''));
