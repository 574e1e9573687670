import { contributionRegistry } from './contributions.ts';
import { MainNavigation } from './navigation.ts';

/** The one of this window. */
export const mainNavigation = new MainNavigation({
  canShow: (type) => contributionRegistry.view(type) !== undefined,
});
