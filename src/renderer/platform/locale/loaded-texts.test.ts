import { getDefaultStore } from 'jotai';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { languageChoiceAtom } from './language.ts';
import { loadScreenTexts, type TextFiles } from './loaded-texts.ts';
import { t } from './t.ts';

it('shows the texts of each screen in the language of the interface', async () => {
  const choose = (language: 'system' | 'zh') => getDefaultStore().set(languageChoiceAtom, language);
  onTestFinished(() => choose('system'));
  const filesOf = (screen: string): TextFiles => {
    const load = (language: string) => async () => ({ default: { [screen]: language } });
    return { en: load('en'), zh: load('zh') };
  };
  const read = () => ['first', 'second', 'third'].map((screen) => t(screen as LabelKey));
  // Neither replaces what the other has loaded.
  await Promise.all([loadScreenTexts(filesOf('first')), loadScreenTexts(filesOf('second'))]);
  expect(read()).toEqual(['en', 'en', 'third']);
  choose('zh');
  await loadScreenTexts(filesOf('third'));
  expect(read()).toEqual(['zh', 'zh', 'zh']);
  choose('system');
  await vi.waitFor(() => expect(read()).toEqual(['en', 'en', 'en']));
});
