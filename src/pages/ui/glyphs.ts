import {
  BookOpen, Bot, Box, Bug, Calendar, Camera, ChartLine, Cloud, Code, Cpu, CreditCard, Database, FlaskConical, Gamepad2, Globe, GraduationCap, Heart, House, KeyRound, Layers,
  Leaf, Lightbulb, Mail, Map, Monitor, Music, Package, Palette, Rocket, Server, Shield, ShoppingCart, Smartphone, Star, StickyNote, Terminal, Users, Wrench, Zap, type LucideIcon,
} from 'lucide-react';

/** The icons somebody can choose, by the name they are stored under. */
export const GLYPHS: Readonly<Record<string, LucideIcon>> = {
  server: Server, database: Database, cloud: Cloud, globe: Globe, monitor: Monitor, smartphone: Smartphone, terminal: Terminal, code: Code, package: Package, box: Box, layers: Layers,
  cpu: Cpu, bot: Bot, bug: Bug, wrench: Wrench, 'flask-conical': FlaskConical, shield: Shield, 'key-round': KeyRound, 'chart-line': ChartLine, 'credit-card': CreditCard, 'shopping-cart': ShoppingCart, mail: Mail,
  users: Users, calendar: Calendar, map: Map, camera: Camera, music: Music, 'gamepad-2': Gamepad2, palette: Palette, 'book-open': BookOpen, 'graduation-cap': GraduationCap, lightbulb: Lightbulb, rocket: Rocket,
  zap: Zap, star: Star, heart: Heart, leaf: Leaf, house: House, 'sticky-note': StickyNote,
};

/** As somebody would call it: `chart line`. */
export const glyphName = (id: string): string => id.replace(/-(\d+|conical|round)$/, '').replaceAll('-', ' ');
