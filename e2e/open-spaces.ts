import type { Person } from './person.ts';
import { retry } from './retry.ts';

/** Opens the list of spaces. Right after the sign-in, the entries of the menu still move, so that a click can miss. */
export async function openSpaces(person: Person): Promise<void> {
  const open = async (): Promise<void> => {
    await person.openView('Spaces');
    await person.page
      .getByRole('heading', { name: 'Spaces', exact: true })
      .waitFor({ timeout: 2000 });
  };
  await retry(open);
}
