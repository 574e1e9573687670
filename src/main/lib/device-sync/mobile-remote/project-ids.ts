import { listLocalProjects } from '#main/lib/data/projects/local-projects.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';

const uuid = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/;

/** Returns the id under which other devices know a project. It never changes. */
export function toPublicProjectId(localProjectId: string): string {
  if (uuid.test(localProjectId)) return `prj_${localProjectId}`;
  // Imported projects have kept ids of other forms.
  const digits = sha256Hex(localProjectId).slice(0, 32);
  return `prj_${digits.replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5')}`;
}

/** Returns the project of the current identity that has the public id, if there is one. */
export function findLocalProjectId(publicProjectId: string): string | undefined {
  return listLocalProjects().items.find(({ id }) => toPublicProjectId(id) === publicProjectId)?.id;
}
