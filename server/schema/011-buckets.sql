-- Covers and avatars are shown by plain addresses; everything else opens only for its owner, or by a signed address.
insert into storage.buckets (id, name, public) values
  ('talvo-mindra-media', 'talvo-mindra-media', false),
  ('talvo-mindra-imports', 'talvo-mindra-imports', false),
  ('talvo-mindra-recordings', 'talvo-mindra-recordings', false),
  ('talvo-mindra-icons', 'talvo-mindra-icons', false),
  ('talvo-mindra-cover-images', 'talvo-mindra-cover-images', true),
  ('talvo-mindra-chat-generations', 'talvo-mindra-chat-generations', false),
  ('talvo-mindra-assets', 'talvo-mindra-assets', false),
  ('talvo-mindra-avatars', 'talvo-mindra-avatars', true)
on conflict (id) do nothing;

-- Everybody's files lie in the folder with their own id.
create policy own_folder on storage.objects to authenticated
  using (bucket_id like 'talvo-mindra-%' and (storage.foldername(name))[1] = (select auth.uid())::text)
  with check (bucket_id like 'talvo-mindra-%' and (storage.foldername(name))[1] = (select auth.uid())::text);
