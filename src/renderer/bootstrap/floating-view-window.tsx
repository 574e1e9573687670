import './page-globals.ts';
import { FloatingViewPage } from '#renderer/features/app-views/floating-view-page.tsx';
import { startPage } from './start-page.tsx';

void startPage(<FloatingViewPage />);
