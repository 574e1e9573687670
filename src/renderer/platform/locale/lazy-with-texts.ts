import { type ComponentType, lazy } from 'react';
import { loadLazyTexts } from './loaded-texts.ts';

/** Works like React's `lazy`, for a component that shows texts of `lazyPageTexts`. */
export function lazyWithTexts<Props>(load: () => Promise<{ default: ComponentType<Props> }>) {
  return lazy(async () => {
    const [module] = await Promise.all([load(), loadLazyTexts()]);
    return module;
  });
}
