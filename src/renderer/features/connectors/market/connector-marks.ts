import {
  AppWindow,
  BookOpen,
  Brain,
  Clock,
  Columns3,
  CreditCard,
  FileText,
  Folder,
  GitBranch,
  Globe,
  GraduationCap,
  Layers,
  LayoutGrid,
  Library,
  ListChecks,
  type LucideIcon,
  Mail,
  Map as MapIcon,
  MapPinned,
  MessagesSquare,
  NotebookText,
  Palette,
  Search,
  Send,
  Sheet,
  SquareKanban,
  Wallet,
} from 'lucide-react';
import type { MarketMark } from '#renderer/platform/market/market-icon.tsx';
import { findPresentation } from './presentation.ts';

/** What each connector is for, as a symbol. The others show their first letter. */
const symbols = new Map<string, LucideIcon>([
  ['amap', MapPinned],
  ['atlassian', Layers],
  ['baidu-map', MapIcon],
  ['brave-search', Search],
  ['canva', Palette],
  ['context7', Library],
  ['deepwiki', BookOpen],
  ['excel', Sheet],
  ['feishu', Send],
  ['filesystem', Folder],
  ['firecrawl', Globe],
  ['github', GitBranch],
  ['google', Mail],
  ['intercom', MessagesSquare],
  ['linear', SquareKanban],
  ['markitdown', FileText],
  ['memory', Brain],
  ['microsoft-learn', GraduationCap],
  ['monday', Columns3],
  ['ms365', LayoutGrid],
  ['notion', NotebookText],
  ['paypal', Wallet],
  ['playwright', AppWindow],
  ['stripe', CreditCard],
  ['time', Clock],
  ['todoist', ListChecks],
]);

/** The connectors of a category share a colour. */
const tints = new Map([
  ['documents', 'bg-tint-blue/12 text-tint-blue'],
  ['office', 'bg-tint-blue/12 text-tint-blue'],
  ['projects', 'bg-tint-purple/12 text-tint-purple'],
  ['communication', 'bg-tint-green/12 text-tint-green'],
  ['design', 'bg-tint-pink/12 text-tint-pink'],
  ['finance', 'bg-tint-orange/12 text-tint-orange'],
  ['search', 'bg-tint-yellow/12 text-tint-yellow'],
  ['travel', 'bg-tint-red/12 text-tint-red'],
]);

/** Returns the mark of a connector that has no picture. */
export function findConnectorMark(id: string, category?: string): MarketMark {
  const { category: known = category } = findPresentation(id) ?? {};
  return { symbol: symbols.get(id.toLowerCase()), tint: tints.get(known ?? '') };
}
