/** The places that a model finds on a screenshot lie on a grid from 0 to this, across and down. */
export const GRID = 1000
