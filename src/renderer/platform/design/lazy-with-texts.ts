import type { ComponentType } from 'react';
import { lazyView } from '#renderer/platform/design/lazy-view.tsx';
import { loadLazyTexts } from '../locale/loaded-texts.ts';

/** Works like `lazyView`, for a component that shows texts of `lazyPageTexts`. */
export function lazyWithTexts<Props extends object>(
  load: () => Promise<{ default: ComponentType<Props> }>,
) {
  return lazyView(async () => {
    const [module] = await Promise.all([load(), loadLazyTexts()]);
    return module;
  });
}
