import { useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { Images } from 'lucide-react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import type {
  ComposerItem,
  ComposerMenuContext,
} from '#renderer/platform/workbench/composer-sections.ts';
import { ecommerceFlag } from '#shared/industry-editions/ecommerce.ts';
import { toKitMention } from './kit-mention.ts';

/** Returns the kits that a message can mention. The agent reads them when it needs them. */
export function useReferenceKitItems({ isOpen }: ComposerMenuContext): ComposerItem[] {
  const { referenceKits } = useRpc();
  const isEcommerce = useFeatureFlag(ecommerceFlag);
  const language = useAtomValue(languageAtom);
  const { data } = useQuery({
    ...referenceKits.list.queryOptions(),
    enabled: isOpen && isEcommerce,
    refetchOnMount: 'always',
  });
  if (!isEcommerce || !data?.ok) return [];
  return data.data.items.map((kit) => {
    const mention = toKitMention(kit, language);
    const name = mention.label.slice(1);
    return { icon: Images, name, keyword: kit.id, detail: kit.description, mention };
  });
}
