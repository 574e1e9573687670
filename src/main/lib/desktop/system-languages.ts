interface Deps {
  env: NodeJS.ProcessEnv;
  /** Returns the locale in which the runtime formats dates. */
  readLocale: () => string;
}

/** Returns the language tags that the user prefers, most preferred first. */
export function getPreferredSystemLanguages({
  env = process.env,
  readLocale = readRuntimeLocale,
}: Partial<Deps> = {}): string[] {
  const chosen = env.LANGUAGE?.split(':') ?? [];
  const locale = env.LC_ALL || env.LC_MESSAGES || env.LANG || '';
  const tags = [...chosen, locale].flatMap((name) => toTag(name) ?? []);
  return Array.from(new Set([...tags, readLocale()]));
}

/** Returns the locale in which the system formats dates and times, or undefined if only the browser knows it. */
export function getRegionalLocale({
  env = process.env,
  readLocale = readRuntimeLocale,
  platform = process.platform,
}: Partial<Deps & { platform: NodeJS.Platform }> = {}): string | undefined {
  // On Windows, the runtime uses the regional settings.
  if (platform === 'win32') return readLocale();
  return toTag(env.LC_ALL || env.LC_TIME || env.LANG || '');
}

/** Converts the system's "zh_CN.UTF-8" to "zh-CN". The system writes "C" for no language at all. */
function toTag(name: string): string | undefined {
  const tag = name.replace(/[.@].*/s, '').replace('_', '-');
  return ['', 'C', 'POSIX'].includes(tag) ? undefined : tag;
}

/** Every `Intl` class has the same default locale, but most need thirty times as long for it. */
function readRuntimeLocale(): string {
  return new Intl.PluralRules().resolvedOptions().locale;
}
