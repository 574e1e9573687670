import { followTexts } from '#renderer/platform/locale/loaded-texts.ts';

// A real page loads its texts before it renders anything.
await followTexts();
