import type { ComponentType } from 'react';
import { lazyView } from '#renderer/platform/design/lazy-view.tsx';
import { loadScreenTexts, type TextFiles } from '../locale/loaded-texts.ts';

/**
 * Works like `lazyView`, for a component with many texts. They load with it instead of with the page. The build adds
 * `texts`, so `load` must be written as `() => import('./file.tsx')`.
 */
export function lazyWithTexts<Props extends object>(
  load: () => Promise<{ default: ComponentType<Props> }>,
  texts?: TextFiles,
) {
  return lazyView(async () => {
    const [module] = await Promise.all([load(), texts && loadScreenTexts(texts)]);
    return module;
  });
}
