import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { FirstStart } from './first-start/first-start.tsx';
import './styles/index.css';

const root = document.getElementById('root');
if (!root) throw new Error('The page has no place to draw in.');
createRoot(root).render(<StrictMode><div className="window"><div className="app"><FirstStart /></div></div></StrictMode>);
