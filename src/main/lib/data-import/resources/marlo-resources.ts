import { toFolderName } from '#shared/skills/folder-name.ts';
import { findMarloSourceContext, isMarloInstalled } from '../marlo/source-context.ts';
import { listMarloSkills } from '../marlo/skills.ts';
import { userDirectories } from '../sources/source-paths.ts';
import { noResources, type SourceResources } from './source-resources.ts';

export async function findMarloResources(): Promise<SourceResources> {
  const directories = userDirectories();
  if (!(await isMarloInstalled(directories))) return noResources;
  const context = await findMarloSourceContext(directories);
  if (!context) return noResources;
  const skills = await listMarloSkills(context);
  return {
    skills: skills.map(({ directory, name, folderName, compatibility }) => ({
      directory,
      name,
      folderName: compatibility === 'valid' ? toFolderName(folderName) || toFolderName(name) : '',
    })),
    plugins: [],
  };
}
