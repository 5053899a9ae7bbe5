/** The product's name as people read it. */
export const APP_NAME = 'Reroruv';
