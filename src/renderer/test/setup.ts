import { configure } from '@testing-library/react';
import { beforeEach } from 'vitest';
import { toast } from '#renderer/platform/design/toast.tsx';
import { followTexts } from '#renderer/platform/locale/loaded-texts.ts';
import { forgetPrivate } from '#renderer/platform/storage/private-storage.ts';
// The first toast loads this, which takes longer than a test waits if the computer is busy.
import '#renderer/platform/design/toaster.tsx';

// By default `findBy…` and `waitFor` give up after a second, which a busy computer may need.
configure({ asyncUtilTimeout: 30_000 });

// A real page loads its texts before it renders anything.
await followTexts();

/** Edits the focused field like a browser, except that nothing can be undone. */
document.execCommand = (command, _showsUi, text = '') => {
  const field = document.activeElement as HTMLTextAreaElement & {
    _valueTracker?: { setValue: (value: string) => void };
  };
  const { value, selectionStart: start, selectionEnd } = field;
  const inserted = command === 'insertText' ? text : '';
  field.setRangeText(inserted, start, selectionEnd);
  field.setSelectionRange(start + inserted.length, start + inserted.length);
  // React ignores the event if it has seen the value before, as it has here.
  field._valueTracker?.setValue(value);
  return field.dispatchEvent(new Event('input', { bubbles: true }));
};

// The test files share their modules, so a later one would find what an earlier one has left.
beforeEach(() => {
  forgetPrivate('');
  toast.dismiss();
});
