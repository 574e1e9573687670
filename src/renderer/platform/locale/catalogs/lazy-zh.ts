import { lazyPageTexts } from '#shared/locale/page-texts.ts';
import { toCatalog } from '#shared/locale/texts.ts';

// The build replaces this module with its result, so the other languages are not bundled.
export default toCatalog(lazyPageTexts, 'zh');
