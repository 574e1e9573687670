import { createLucideIcon, type IconNode, type LucideIcon, MessageSquareText } from 'lucide-react';
import type { BuiltinChannelId } from '#shared/im-channels/channels.ts';

// Simple drawings of our own on Lucide's grid, so that they can stand wherever one of its icons can.

const draw = (name: string, ...paths: string[]): LucideIcon =>
  createLucideIcon(
    name,
    paths.map((d, index): IconNode[number] => ['path', { d, key: String(index) }]),
  );

const bubble = 'M21 11.5a8.5 8 0 0 1-12.2 7.2L3.5 20.5l1.4-4.6A8 8 0 1 1 21 11.5Z';
const wing = draw(
  'wing',
  'M3 8c2.8 5.6 7 9 12.2 9 3 0 5-1.9 5.8-5.8-3.6-1.4-6.4-.4-8.8 2.2',
  'M8 5h5.6c1.5 1.7 2.3 3.6 2.4 5.6',
);
const beat = draw('beat', bubble, 'M8.5 11v1.5', 'M12.5 9v5.5', 'M16.5 11v1.5');

const marks: Readonly<Record<BuiltinChannelId, LucideIcon>> = {
  slack: draw('pinwheel', 'M10 3v8', 'M3 14h8', 'M14 21v-8', 'M21 10h-8'),
  msteams: draw(
    'team',
    'M5 8h7a2 2 0 0 1 2 2v6a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2v-6a2 2 0 0 1 2-2Z',
    'M6.5 11.5h4',
    'M8.5 11.5V15',
    'M17.5 8a2 2 0 1 0 0-4 2 2 0 0 0 0 4Z',
    'M17.5 11H20a1 1 0 0 1 1 1v3a3.5 3.5 0 0 1-3.5 3.5',
  ),
  feishu: wing,
  lark: wing,
  tamblo: beat,
  'tamblo-global': beat,
  'corp-tamblo': beat,
  'wecom-bot': draw('work-bubble', bubble, 'M9 10.5h7v4H9Z', 'M11 10.5V9h3v1.5'),
  wecom: draw('service-bubble', bubble, 'M9 11.5h7', 'M12.5 8v7'),
  weixin: draw('two-eyes', bubble, 'M9.5 10.5v.5', 'M15.5 10.5v.5'),
  whatsapp: draw(
    'call-bubble',
    bubble,
    'M9.5 9c-.3 3.2 2.4 6 5.6 5.8',
    'M9.5 9h1',
    'M15.1 14.8v-1',
  ),
  dorpa: draw(
    'robot',
    'M6 8h12a2 2 0 0 1 2 2v7a2 2 0 0 1-2 2H6a2 2 0 0 1-2-2v-7a2 2 0 0 1 2-2Z',
    'M12 8V4.5',
    'M9 12.5v1.5',
    'M15 12.5v1.5',
  ),
};

/** Returns the drawing that stands for a chat platform. */
export function channelMarkOf(channelId: string): LucideIcon {
  return marks[channelId as BuiltinChannelId] ?? MessageSquareText;
}
