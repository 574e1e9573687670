import { useQuery } from '@tanstack/react-query';
import { Avatar } from '#renderer/platform/design/avatar.tsx';
import type { Space } from '#shared/spaces/records.ts';
import { useSpaceClient, useSpaceKey } from './use-spaces.ts';

interface SpaceIconProps {
  space: Pick<Space, 'id' | 'name' | 'has_icon' | 'updated_at'>;
  size: number;
}

/** Shows the icon of a space, or the first letter of its name. */
export function SpaceIcon({ space, size }: SpaceIconProps) {
  const { id, name, has_icon: hasIcon, updated_at: version } = space;
  const client = useSpaceClient();
  const icon = useQuery({
    queryKey: [...useSpaceKey(id), 'icon', version],
    queryFn: ({ signal }) => client.readIcon(id, signal),
    enabled: hasIcon,
    staleTime: Infinity,
  });
  return <NamedAvatar name={name} imageUrl={icon.data} size={size} />;
}

/** Shows a picture of somebody or something, or the first letter of the name. */
export function NamedAvatar(props: { name: string; imageUrl?: string; size: number }) {
  const { name, imageUrl, size } = props;
  const [letter = ''] = name.trim();
  const colors = {
    background: 'var(--accent-soft)',
    borderColor: 'transparent',
    color: 'var(--accent)',
  };
  return <Avatar glyph={letter.toUpperCase()} colors={colors} imageUrl={imageUrl} size={size} />;
}
