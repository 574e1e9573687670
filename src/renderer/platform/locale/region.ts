let systemLocale: string | undefined;

/** Loads the locale of the system's dates. It can differ from the system's language, which the browser reports. */
export async function loadRegion(read: () => Promise<string | null>): Promise<void> {
  systemLocale = (await read().catch(() => null)) ?? undefined;
}

interface DateLocale {
  locale: string;
  hourCycle: Intl.ResolvedDateTimeFormatOptions['hourCycle'];
}

const known = new Map<string, DateLocale>();

/** Returns how to write dates in `language` so that their order and clock are those of the system's region. */
export function dateLocaleOf(language: string): DateLocale {
  const system = systemLocale ?? navigator.language;
  const key = `${language} ${system}`;
  const result = known.get(key) ?? combine(language, system);
  known.set(key, result);
  return result;
}

function combine(language: string, system: string): DateLocale {
  const { hourCycle } = new Intl.DateTimeFormat(system, { hour: 'numeric' }).resolvedOptions();
  if (language !== 'en') return { locale: language, hourCycle };
  const { region } = new Intl.Locale(system).maximize();
  const wanted = `en-${region}`;
  // Where nobody writes English, plain "en" would be American.
  const isKnown = new Intl.DateTimeFormat(wanted).resolvedOptions().locale === wanted;
  return { locale: isKnown ? wanted : 'en-001', hourCycle };
}
