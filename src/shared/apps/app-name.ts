import type { LocalizedText } from './structure.ts';

export interface NamedApp {
  readonly name: string;
  readonly displayName?: Partial<LocalizedText>;
}

/** Names an application as users who read this language know it. */
export function nameOfApp({ name, displayName }: NamedApp, language: string): string {
  return (language.startsWith('zh') ? displayName?.zh : displayName?.en) ?? name;
}
