/*
 * Runs one document through applyPrefs against a localStorage held in a Map. The rows vary the
 * stored theme, the document's time against the stored 100, and whether what is here is another
 * account's.
 */
import { expect, test, vi } from 'vitest';
import { applyPrefs, prefValues } from './prefs.ts';

test.each([
  ['what is missing here comes, however old', {}, 1, 'dark'],
  ['what is newer than the last taken over replaces', { 'qv-theme': 'light' }, 101, 'dark'],
  ['what is older does not', { 'qv-theme': 'light' }, 99, 'light'],
  ['what has been chosen while the service was asked stays', { 'qv-theme': 'light' }, 101, 'chosen'],
  ['what another account has left is replaced by what is older', { 'qv-theme': 'light' }, 99, 'dark', true],
])('%s', (_, here: Record<string, string>, at, theme, anothers = false) => {
  const stored = new Map(Object.entries({ ...here, 'qv-prefs-cloud-at': '100' }));
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  const were = prefValues();
  // Set after the snapshot, so the theme here differs from `were` and stays, though 101 is newer
  // than 100.
  if (theme === 'chosen') stored.set('qv-theme', theme);
  const doc = { _v: 1, _at: at, 'qv-theme': 'dark', 'qv-layer-vis': '', 'qv-city': '{"city":"苏州市"}' };
  applyPrefs(doc, were, (city) => city !== '苏州市', anothers);
  expect([stored.get('qv-theme'), stored.has('qv-layer-vis'), stored.has('qv-city')]).toEqual([
    theme,
    false,
    false,
  ]);
  vi.unstubAllGlobals();
});
