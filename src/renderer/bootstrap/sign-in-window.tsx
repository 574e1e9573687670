import './page-globals.ts';
import { SignInWindow } from '#renderer/features/auth/sign-in-window.tsx';
import { startPage } from './start-page.tsx';

void startPage(<SignInWindow />);
