import { contributionRegistry } from './contributions.ts';
import { MainNavigation } from './navigation.ts';

/** The navigation of this window. */
export const mainNavigation = new MainNavigation({
  canShow: (type) => contributionRegistry.view(type) !== undefined,
});
