interface Deps {
  env: NodeJS.ProcessEnv;
  /** Returns the locale in which the runtime formats dates. */
  readLocale: () => string;
}

/** Returns the language tags that the user prefers, most preferred first. */
export function getPreferredSystemLanguages({
  env = process.env,
  readLocale = () => Intl.DateTimeFormat().resolvedOptions().locale,
}: Partial<Deps> = {}): string[] {
  const chosen = env.LANGUAGE?.split(':') ?? [];
  const locale = env.LC_ALL || env.LC_MESSAGES || env.LANG || '';
  // The system writes "zh_CN.UTF-8" for "zh-CN", and "C" for no language at all.
  const tags = [...chosen, locale].map((name) => name.replace(/[.@].*$/, '').replace('_', '-'));
  const isTag = (tag: string): boolean => tag !== '' && tag !== 'C' && tag !== 'POSIX';
  return Array.from(new Set([...tags, readLocale()].filter(isTag)));
}
