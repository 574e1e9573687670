import type { LocalizedText } from './structure.ts';
import { escapeHidden } from '#shared/hidden-characters.ts';

export interface NamedApp {
  readonly name: string;
  readonly displayName?: Partial<LocalizedText>;
}

/** Names an application as users who read this language know it. */
export function nameOfApp({ name, displayName }: NamedApp, language: string): string {
  const localized = language.startsWith('zh') ? displayName?.zh : displayName?.en;
  // Packages of earlier versions could hide characters in their names.
  return escapeHidden(localized ?? name);
}
