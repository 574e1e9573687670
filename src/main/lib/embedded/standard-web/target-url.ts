import { StandardAppMatcher } from '#shared/standard-web/app-matcher.ts';
import { BUSINESS_FELTO, type StandardWebManifest } from '#shared/standard-web/manifest.ts';
import {
  type InitialHostContext,
  withInitialHostContext,
} from '#shared/embedded-apps/initial-host-context.ts';
import { StandardWebTargetInvalidError } from './opening-failures.ts';

const invalidCharacter = /[\s\\\p{Cc}]/u;
const maxHintLength = 128;

/** What a business page may assume about its surroundings. */
export interface NavigationEnvironment extends InitialHostContext {
  locale: string;
  theme: 'light' | 'dark';
  platform: 'desktop';
  timeZone: string;
}

/** Takes the page's wishes as far as they are usable. */
export function normalizeNavigationEnvironment(
  wanted: { locale?: unknown; theme?: unknown; timeZone?: unknown } = {},
  applicationLocale = 'en',
): NavigationEnvironment {
  const { locale, theme, timeZone } = wanted;
  const isShort = (value: unknown): value is string =>
    typeof value === 'string' && value.length <= maxHintLength;
  return {
    locale: isShort(locale) ? locale : applicationLocale,
    theme: theme === 'dark' ? 'dark' : 'light',
    platform: 'desktop',
    timeZone:
      isShort(timeZone) && timeZone ? timeZone : Intl.DateTimeFormat().resolvedOptions().timeZone,
  };
}

/** Returns the URL with the parameters, which replace its own of the same names, and with hints for the first display. */
export function prepareStandardWebTargetUrl(
  url: string,
  hostContext: InitialHostContext,
  parameters: Readonly<Record<string, string | undefined>> = {},
): string {
  const names = Object.keys(parameters);
  if (names.length === 0) return withInitialHostContext(url, hostContext);
  const target = new URL(url);
  const kept = target.search
    .slice(1)
    .split('&')
    .filter((piece) => piece && !names.some((name) => new URLSearchParams(piece).has(name)));
  const given = Object.entries(parameters).filter(
    (entry): entry is [string, string] => entry[1] !== undefined,
  );
  const added = new URLSearchParams(given).toString();
  target.search = [...kept, ...(added ? [added] : [])].join('&');
  return withInitialHostContext(target.href, hostContext);
}

/** Returns the address of a Felto page. Throws if the manifest does not lead there. */
export function buildFeltoTargetUrl(
  url: string,
  hostContext: InitialHostContext,
  manifest: StandardWebManifest,
  matchBusinessUrl: (url: string) => { appId?: string },
): string {
  const { appId, open } = manifest;
  const isValid =
    appId === BUSINESS_FELTO &&
    open.type !== 'external' &&
    !invalidCharacter.test(url) &&
    new StandardAppMatcher([manifest], [appId]).matchUrl(url).type === 'matched' &&
    matchBusinessUrl(url).appId === BUSINESS_FELTO;
  if (!isValid) throw new StandardWebTargetInvalidError('Invalid Felto target');
  return prepareStandardWebTargetUrl(url, hostContext);
}
