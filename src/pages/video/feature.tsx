import type { Feature } from '../feature.ts';
import { later } from '../ui/later.tsx';
import { FILM_PAGE } from './open-film.ts';

/** Films are cut on a page of their own. */
export const video: Feature = {
  pages: [{ id: FILM_PAGE, Page: later(async () => (await import('./film-page.tsx')).FilmPage) }],
};
