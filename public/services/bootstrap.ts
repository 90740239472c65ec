import { browserPlatform } from '../platform/browser-platform.ts';
import { installUiRelease } from './frame/ui-release.ts';

// A script of its own, before the modules: on a first visit the worker may take over while the page still loads. It then
// holds back the modules until the page has said which release it is, so this must not wait for them.
installUiRelease(browserPlatform(), (document.currentScript as HTMLScriptElement).src);
