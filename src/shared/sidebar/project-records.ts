import * as z from 'zod';

/** Names from the icon set of the pages. */
export const projectIcons = [
  'folder',
  'briefcase',
  'book-open',
  'calendar',
  'chart-line',
  'code',
  'file-text',
  'image',
  'lightbulb',
  'mail',
  'megaphone',
  'star',
  'users',
] as const;

export const projectColors = [
  'gray',
  'red',
  'orange',
  'yellow',
  'green',
  'blue',
  'purple',
  'pink',
] as const;

export const MAX_PROJECT_ROOT_PATHS = 10;

export const newProjectSchema = z.object({
  name: z.string().trim().max(100),
  icon: z.enum(projectIcons).default('folder'),
  iconColor: z.enum(projectColors).default('gray'),
  /** Absolute paths. */
  rootPaths: z.array(z.string()).default([]),
});

export const projectEditSchema = newProjectSchema.required().extend({
  id: z.string().min(1),
  /** The `updatedAt` of the record that was edited. */
  expectedUpdatedAt: z.date(),
});

export const projectSchema = z.object({ id: z.string().min(1) });

export type NewProject = z.infer<typeof newProjectSchema>;

/** The current state of a project's folder on the disk. */
export interface ProjectFolder {
  path: string;
  /** True if the folder was moved, deleted or disconnected. Its tasks work again once it is back. */
  isMissing: boolean;
  /** The checked-out branch. The following fields describe the repository's remote. */
  branch: string | null;
  remoteUrl: string | null;
  provider: 'github' | 'gitlab' | 'bitbucket' | null;
  owner: string | null;
  repo: string | null;
}
