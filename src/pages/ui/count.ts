export { count } from '../../lib/count.ts';
