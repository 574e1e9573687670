import * as z from 'zod';
import {
  type CapabilityRequest,
  type CapabilityResult,
  fail,
  succeed,
  unsupportedAction,
} from '#main/lib/capabilities/capability.ts';
import type { PagePreferenceUpdate } from '#shared/app-connectors/self-control.ts';
import { type GetWindow, type PageValueRow, readPageValue } from './page-values.ts';
import { readChange, reportChange } from './setting-change.ts';

export interface PreferenceDeps {
  getWindow: GetWindow;
  getLanguage: () => string;
  /** Returns false if the application does not have the language. */
  setLanguage: (language: unknown) => boolean;
  /** Changes a preference in the page. Returns false if there is no page. */
  updateInPage: (update: PagePreferenceUpdate) => boolean;
}

/** The languages that the settings offer, because their texts are complete. */
const languages = ['en', 'zh'] as const;
const themes = ['system', 'light', 'dark'] as const;
const fontStyles = ['sans', 'serif'] as const;

/** The preferences that the page keeps. `storageKey` is the name that the page gives them. */
const pagePreferences: readonly PageValueRow<string>[] = [
  {
    key: 'themeBrightness',
    storageKey: 'theme',
    schema: z.enum(themes),
    default: 'system',
    type: 'string',
    options: themes,
    description: 'Light or dark',
  },
  {
    key: 'fontStyle',
    storageKey: 'font-style',
    schema: z.enum(fontStyles),
    default: 'sans',
    type: 'string',
    options: fontStyles,
    description: 'Font',
  },
];

const preferenceKeys = ['language', ...pagePreferences.map(({ key }) => key)];

/** Returns the language, the theme and the font with what they may be changed to. */
export async function queryPreferences({
  getWindow,
  getLanguage,
}: Pick<PreferenceDeps, 'getWindow' | 'getLanguage'>): Promise<CapabilityResult> {
  const preferences: Record<string, object> = {
    language: {
      value: getLanguage(),
      type: 'string',
      options: languages,
      description: 'Language of the window',
    },
  };
  for (const row of pagePreferences) {
    const { key, type, options, description } = row;
    const value = await readPageValue(getWindow, row);
    preferences[key] = { value, type, options, description };
  }
  return succeed(undefined, { preferences });
}

export async function handlePreferences(
  { action, params }: CapabilityRequest,
  deps: PreferenceDeps,
): Promise<CapabilityResult> {
  switch (action) {
    case 'query':
      return queryPreferences(deps);
    case 'open':
      return succeed('Preferences page opened');
    case 'update':
      return updatePreference(params, deps);
    default:
      return unsupportedAction(action);
  }
}

/** Returns whether the user might no longer be able to read the next question. */
export function changesLanguage(params: Record<string, unknown>): boolean {
  const change = readChange(params, preferenceKeys);
  return 'key' in change && change.key === 'language';
}

async function updatePreference(
  params: Record<string, unknown> | undefined,
  { getWindow, getLanguage, setLanguage, updateInPage }: PreferenceDeps,
): Promise<CapabilityResult> {
  const change = readChange(params, preferenceKeys);
  if ('error' in change) return fail(change.error);
  const { key, value } = change;
  if (key === 'language') {
    const before = getLanguage();
    const isOffered = languages.some((language) => language === value);
    if (!isOffered || !setLanguage(value)) return refuseValue(key, value, languages);
    return reportChange(key, before, value);
  }
  const row = pagePreferences.find((known) => known.key === key)!;
  if (!row.schema.safeParse(value).success) return refuseValue(key, value, row.options!);
  const before = await readPageValue(getWindow, row);
  if (!updateInPage({ key, value })) {
    return fail(`"${key}" is not available while the application has no window.`);
  }
  return reportChange(key, before, value);
}

function refuseValue(key: string, value: unknown, options: readonly string[]): CapabilityResult {
  return fail(`Invalid ${key}: ${JSON.stringify(value)}. Valid values: ${options.join(', ')}`);
}
