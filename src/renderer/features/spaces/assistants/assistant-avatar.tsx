import type { ReactNode } from 'react';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { NamedAvatar } from '../space-icon.tsx';

interface AvatarRequest {
  assistant: { name: string; avatar?: string };
  /** "xl" in lists, "2xl" for a large default avatar, anything else in details. */
  size: string;
  context: string;
  /** Draws a portrait for the avatar, where the application has one. */
  renderPortrait?: (request: {
    avatar: string;
    variant: 'entry' | 'detail';
    name: string;
    context: string;
  }) => ReactNode;
}

/** Renders how an assistant looks in a list or in its details. */
export function renderAssistantAvatar(request: AvatarRequest): ReactNode {
  const { assistant, size, context, renderPortrait } = request;
  const { name, avatar } = assistant;
  const isEntry = size === 'xl';
  const variant = isEntry ? 'entry' : 'detail';
  const portrait = avatar && renderPortrait?.({ avatar, variant, name, context });
  const isRoster = context === 'roster';
  const frames = isRoster ? 'h-12 w-[47px] rounded-control' : 'h-[163px] w-[173px] rounded-card';
  const usual = { xl: 36, '2xl': 96 }[size] ?? 64;
  return (
    <span
      aria-hidden={!portrait || isEntry}
      className={classNames(
        'flex shrink-0 items-center justify-center overflow-hidden',
        isEntry ? 'size-9 rounded-control' : frames,
      )}
    >
      {portrait || (
        <NamedAvatar name={name} imageUrl={avatar} size={isRoster && !isEntry ? 48 : usual} />
      )}
    </span>
  );
}
