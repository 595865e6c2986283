import '../client/page.ts';
