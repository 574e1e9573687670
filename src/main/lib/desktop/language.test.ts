import { expect, it } from 'vitest';
import { writeStoredSetting, readStoredSetting } from '#main/lib/data/settings/settings.ts';
import { openTestDatabase } from '#test/database.ts';
import {
  adoptSystemLanguage,
  followSystemLanguage,
  getLanguage,
  initializeApplicationLanguage,
  onApplicationLanguageChanged,
  setApplicationLanguage,
} from './language.ts';

it('starts in the chosen language, or else in the first one of the system', () => {
  openTestDatabase();
  expect(initializeApplicationLanguage(['pt-PT', 'en'])).toEqual({
    language: 'pt-BR',
    persisted: false,
  });
  writeStoredSetting('language', 'ja');
  expect(initializeApplicationLanguage(['en'])).toEqual({ language: 'ja', persisted: true });
  expect(readStoredSetting('language')).toBeUndefined();
  const heard: string[] = [];
  onApplicationLanguageChanged((language) => heard.push(language));
  expect([setApplicationLanguage('fr'), setApplicationLanguage('zh')]).toEqual([false, true]);
  expect([heard, getLanguage()]).toEqual([['zh'], 'zh']);
  expect(initializeApplicationLanguage(['en'])).toEqual({ language: 'zh', persisted: true });
});

it('keeps the chosen language when the browser has forgotten it', () => {
  openTestDatabase();
  setApplicationLanguage('zh');
  const heard: string[] = [];
  onApplicationLanguageChanged((language) => heard.push(language));
  adoptSystemLanguage('en');
  expect([heard, getLanguage()]).toEqual([['zh'], 'zh']);
  followSystemLanguage('en');
  adoptSystemLanguage('pt-BR');
  expect(getLanguage()).toBe('pt-BR');
});
