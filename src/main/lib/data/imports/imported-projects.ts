import { createLocalProject, listLocalProjects } from '../projects/local-projects.ts';

/** Returns the user's project of that name, which is created if there is none. */
export function findOrCreateImportedProject(name: string): string {
  // Projects are stored without surrounding white space.
  const known = listLocalProjects().items.find((project) => project.name === name.trim());
  const look = { icon: 'folder', iconColor: 'gray' } as const;
  return (known ?? createLocalProject({ name, ...look, rootPaths: [] }).project).id;
}
