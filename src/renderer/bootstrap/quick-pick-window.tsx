import './page-globals.ts';
import { QuickPickPage } from '#renderer/features/quick-pick/quick-pick-page.tsx';
import { startPage } from './start-page.tsx';

void startPage(<QuickPickPage />);
