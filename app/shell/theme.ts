/** The light and the dark skin. The head script has set the stored one before the page was drawn. */
import { byId } from '../core/kit/markup.ts';
import { define, qv, tolerate } from '../core/kit/registry.ts';
import { whenReady } from '../core/work/page.ts';

const operations = {
  setTheme(value: string): void {
    const theme = value === 'dark' ? 'dark' : 'light';
    document.documentElement.dataset.theme = theme;
    tolerate('qv-theme', () => localStorage.setItem('qv-theme', theme));
    qv.qvPrefSync();
    qv.syncThemeSelect();
    // Drawings take their colours while they are drawn; whatever is styled follows by itself.
    qv.qvDiagRefreshAll();
  },

  syncThemeSelect(): void {
    const select = byId<HTMLSelectElement>('themeSelect');
    if (select) select.value = document.documentElement.dataset.theme === 'dark' ? 'dark' : 'light';
  },
};
type ThemeOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends ThemeOperations {}
}

export function install(): void {
  define(operations);
  whenReady('theme', () => qv.syncThemeSelect());
}
