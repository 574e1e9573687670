import type { LucideIcon } from 'lucide-react';
import { channelMarkOf } from '#renderer/platform/im-channels/channel-marks.ts';
import { t } from '#renderer/platform/locale/t.ts';

interface CatalogueEntry {
  id: CatalogueId;
  name: string;
  description: string;
  /** Show it at 48 by 48 pixels. */
  icon: LucideIcon;
}

const catalogueTexts = {
  tamblo: ['channels.tamblo.label', 'channels.purpose.tamblo'],
  feishu: ['channels.feishu.label', 'channels.purpose.feishu'],
  wecom: ['channels.wecomBot.label', 'channels.purpose.wecomBot'],
} as const;

type CatalogueId = keyof typeof catalogueTexts;

/** Presents the best-known chat apps, in the language of the interface. */
export function listImPlatforms(
  overrides: Partial<Record<CatalogueId, { name?: string; description?: string }>> = {},
): CatalogueEntry[] {
  return (['tamblo', 'feishu', 'wecom'] as const).map((id) => {
    const [name, description] = catalogueTexts[id];
    return {
      id,
      name: overrides[id]?.name ?? t(name),
      description: overrides[id]?.description ?? t(description),
      icon: channelMarkOf(id),
    };
  });
}
