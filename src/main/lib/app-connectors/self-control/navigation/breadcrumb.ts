import type { CapabilityDescriptor } from '#main/lib/capabilities/capability.ts';
import type { TextKey, Translator } from '#shared/locale/translate.ts';

export type Breadcrumb =
  | { success: true; breadcrumb: string[] }
  | { success: false; error: string };

/** Returns the labels that lead to a capability's place, for example "Settings" and "Keyboard". */
export function buildNavigationBreadcrumb(
  { pattern, navigation }: Pick<CapabilityDescriptor, 'pattern' | 'navigation'>,
  pathParams: Record<string, string>,
  t: Translator,
): Breadcrumb {
  if (!navigation?.breadcrumb || navigation.type === 'none') {
    return refuse(`Navigation breadcrumb is missing for key pattern "${pattern}".`);
  }
  const breadcrumb: string[] = [];
  for (const segment of navigation.breadcrumb) {
    if (segment.type === 'i18n') {
      const label = translateIfKnown(segment.key, t);
      if (!label) {
        return refuse(`Navigation breadcrumb i18n key is not translated: ${segment.key}`);
      }
      breadcrumb.push(label);
    } else {
      const label = pathParams[segment.name]?.trim();
      if (!label) {
        return refuse(
          `Navigation breadcrumb param "${segment.name}" is missing for key pattern "${pattern}".`,
        );
      }
      breadcrumb.push(label);
    }
  }
  return { success: true, breadcrumb };
}

/** Returns undefined for a key that has no text, which an extension's descriptor may contain. */
export function translateIfKnown(key: TextKey, t: Translator): string | undefined {
  return t.has(key) ? t(key).trim() || undefined : undefined;
}

function refuse(error: string): Breadcrumb {
  return { success: false, error };
}
