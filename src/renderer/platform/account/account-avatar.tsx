import { useAtom } from 'jotai';
import * as z from 'zod/mini';
import { Avatar } from '../design/avatar.tsx';
import { ownStoredAtom } from '../storage/page-storage.ts';
import { usePageSession } from '../identity/page-context.ts';

export const avatarColors = ['default', 'red', 'orange', 'green', 'blue', 'purple'] as const;

const preferencesSchema = z.object({
  color: z.enum(avatarColors),
  mode: z.enum(['initial', 'emoji']),
  emoji: z.string(),
});

const defaults: z.infer<typeof preferencesSchema> = {
  color: 'default',
  mode: 'initial',
  emoji: '',
};
const preferencesAtom = ownStoredAtom('avatar', preferencesSchema, defaults);

export function useAvatarPreferences() {
  return useAtom(preferencesAtom(usePageSession().scope.identityKey));
}

/** Returns how the user's avatar looks. A colour or emoji that they chose takes the place of their photo. */
function useAccountAvatarAppearance(displayName: string, useCustom = true) {
  const [custom] = useAvatarPreferences();
  const { color, mode, emoji } = useCustom ? custom : defaults;
  const isEmoji = mode === 'emoji' && emoji !== '';
  const tint = color === 'default' ? 'var(--accent)' : `var(--tint-${color})`;
  return {
    avatarLetter: firstCharacter(isEmoji ? emoji : displayName.trim()).toUpperCase(),
    avatarFallbackBgVar: color === 'default' ? 'var(--accent-soft)' : 'var(--raised)',
    avatarFallbackBorderVar: color === 'default' ? 'transparent' : tint,
    avatarFallbackFgVar: tint,
    avatarGlyphClassName: isEmoji ? 'scale-125' : 'font-medium',
    suppressAccountAvatarPhoto: isEmoji || color !== 'default',
  };
}

function firstCharacter(text: string): string {
  // The browser takes long to load its rules for characters of several parts, which most names do without.
  if (/^[ -~\u4e00-\u9fff]{2}/.test(text)) return text.charAt(0);
  const [first] = new Intl.Segmenter().segment(text);
  return first?.segment ?? '';
}

interface AccountAvatarProps {
  name: string;
  imageUrl?: string | null;
  size?: number;
}

/** Shows the signed-in user as they have chosen to appear. */
export function AccountAvatar({ name, imageUrl, size }: AccountAvatarProps) {
  const appearance = useAccountAvatarAppearance(name);
  return (
    <Avatar
      glyph={appearance.avatarLetter}
      glyphClassName={appearance.avatarGlyphClassName}
      colors={{
        background: appearance.avatarFallbackBgVar,
        borderColor: appearance.avatarFallbackBorderVar,
        color: appearance.avatarFallbackFgVar,
      }}
      imageUrl={appearance.suppressAccountAvatarPhoto ? null : imageUrl}
      size={size}
    />
  );
}
