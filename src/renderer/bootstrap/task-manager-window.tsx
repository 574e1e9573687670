import './page-globals.ts';
import { TaskManagerPage } from '#renderer/features/task-manager/task-manager-page.tsx';
import { startPage } from './start-page.tsx';

void startPage(<TaskManagerPage />);
