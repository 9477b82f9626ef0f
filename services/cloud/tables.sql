-- The tables for a PostgreSQL server with a REST interface that takes the place of the data service.
-- `json` keeps the order of members, and "C" sorts by code point, as the program expects.
--
-- The interface answers as the role `quilvane`: name it there as the role of requests (PostgREST: `db-anon-role`, or the
-- member `role` of the token that the desktops have as `publishableKey`), and let the interface's own login take it on:
--     grant quilvane to LOGIN;

create table qv_accounts (
  id text collate "C" primary key,
  username text,
  pwd_hash text,
  salt text,
  role text,
  display_name text,
  org_id text,
  pages json,
  edit_pages json,
  btn_pages json,
  can_edit boolean,
  active boolean,
  region json,
  updated_at text
);

create table qv_orgs (
  id text collate "C" primary key,
  name text,
  parent_id text,
  updated_at text
);

create table qv_data (
  pk text collate "C" primary key,
  owner text,
  owner_name text,
  kind text,
  obj_key text,
  name text,
  doc json,
  updated_at text,
  deleted boolean
);

create index qv_data_owner on qv_data (owner);
create index qv_data_obj_key on qv_data (obj_key);

do $$
begin
  if not exists (select from pg_roles where rolname = 'quilvane') then
    create role quilvane nologin;
  end if;
end
$$;

grant usage on schema public to quilvane;
grant select, insert, update, delete on qv_accounts, qv_orgs, qv_data to quilvane;
