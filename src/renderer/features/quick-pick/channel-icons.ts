import { type LucideIcon, MessageCircle, MessageSquareText, Send, Users } from 'lucide-react';

const icons = new Map<string | null, LucideIcon>(
  Object.entries({
    feishu: Send,
    wecom: MessageCircle,
    tamblo: MessageSquareText,
    'tamblo-global': MessageSquareText,
    'corp-tamblo': MessageSquareText,
    dorpa: Users,
  }),
);

/** Returns the icon of a messaging platform. An unknown one has none. */
export function channelIconOf({ channelPlatform }: { channelPlatform: string | null }) {
  return icons.get(channelPlatform);
}
