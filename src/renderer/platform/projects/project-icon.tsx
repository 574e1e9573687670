import {
  BookOpen,
  Briefcase,
  Calendar,
  ChartLine,
  Code,
  FileText,
  Folder,
  Image,
  Lightbulb,
  Mail,
  Megaphone,
  Star,
  Users,
  type LucideIcon,
} from 'lucide-react';
import type { projectColors, projectIcons } from '#shared/sidebar/project-records.ts';
import type { SidebarProject } from '#shared/sidebar/sidebar-records.ts';

export type ProjectIconName = (typeof projectIcons)[number];
export type ProjectColor = (typeof projectColors)[number];

const icons: Record<ProjectIconName, LucideIcon> = {
  folder: Folder,
  briefcase: Briefcase,
  'book-open': BookOpen,
  calendar: Calendar,
  'chart-line': ChartLine,
  code: Code,
  'file-text': FileText,
  image: Image,
  lightbulb: Lightbulb,
  mail: Mail,
  megaphone: Megaphone,
  star: Star,
  users: Users,
};

export const projectTints: Record<ProjectColor, string> = {
  gray: 'text-muted',
  red: 'text-tint-red',
  orange: 'text-tint-orange',
  yellow: 'text-tint-yellow',
  green: 'text-tint-green',
  blue: 'text-tint-blue',
  purple: 'text-tint-purple',
  pink: 'text-tint-pink',
};

/** Renders a project's icon. Unknown icons and colours, from other versions, fall back to the defaults. */
export function ProjectIcon({ icon, iconColor }: Pick<SidebarProject, 'icon' | 'iconColor'>) {
  const Icon = icons[icon as ProjectIconName] ?? Folder;
  const tint = projectTints[iconColor as ProjectColor] ?? projectTints.gray;
  return <Icon size={16} className={tint} aria-hidden />;
}

/** Returns a project's icon component, for use in menus. */
export function iconOfProject({ icon }: Pick<SidebarProject, 'icon'>): LucideIcon {
  return icons[icon as ProjectIconName] ?? Folder;
}
